import { MessagesSquare } from 'lucide-react'
import { IconButton } from '../../ui/button'
import { Badge } from '../../ui/marks/labels'
import { changeView } from '../sidebar-view'
import { useAllChatThreads } from './use-chat-threads'

interface ThreadsToggleProps {
  isOpen: boolean
  /** How many threads wait for the person. */
  waiting: number
}

export function ThreadsToggle({ isOpen, waiting }: ThreadsToggleProps) {
  return (
    <IconButton
      size="small"
      title={isOpen ? 'Back to the session list' : 'Every thread in the app'}
      aria-label={waiting > 0 ? `Threads (${waiting} waiting for you)` : 'Threads'}
      aria-pressed={isOpen}
      // Threads are a list of all workspaces.
      onClick={() => changeView({ threadsOpen: !isOpen, mode: 'all' })}
    >
      <MessagesSquare size={14} />
      {waiting > 0 && (
        <Badge isOnCorner="small" state="waiting">
          {waiting}
        </Badge>
      )}
    </IconButton>
  )
}

/** Where threads aren't listed, the way to those that wait. */
export function WaitingThreads() {
  const waiting = useAllChatThreads(false).filter(({ status }) => status === 'waiting').length
  return waiting > 0 && <ThreadsToggle isOpen={false} waiting={waiting} />
}
