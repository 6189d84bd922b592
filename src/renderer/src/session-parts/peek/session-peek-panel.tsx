/*
 * Shows one session in the side panel that chat threads also use, filling that panel's slots with
 * session data. The board state is narrowed to a thread status, and the session's kind decides the
 * body: a chat for agent sessions, the last printed lines for others. Renaming, closing and going
 * to the session are passed on by id; the panel keeps no state of its own.
 */
import type { ThreadStatus } from '../../../../shared/conversation/threads'
import type { BoardState } from '../../../../shared/organisation/board'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import { ThreadPanel } from '../../chat/threads/thread-panel'
import { renameSessionById } from '../../model/edits/sessions'
import { isAgentSession, useAgentPendingVersion } from '../../model/session-view/agent-sessions'
import { PeekChat } from '../../session-chat/peek-chat'
import { RemoteHostMark } from '../remote-host-mark'
import { LastActivity } from './last-activity'
import { ShellTail } from './shell-tail'

/**
 * Only "waiting" and "working" pass through unchanged; every other board state is shown as "idle".
 */
const peekPanelStatus = (state: BoardState): ThreadStatus =>
  state === 'waiting' || state === 'working' ? state : 'idle'

interface SessionPeekPanelProps {
  session: TerminalSession
  /** As the page shows it. */
  state: BoardState
  lastOutputAt?: number
  onClose(): void
  onGoToSession(sessionId: string): void
}

/** One session beside a page that shows many. */
export function SessionPeekPanel(props: SessionPeekPanelProps) {
  const { session, state, lastOutputAt, onClose, onGoToSession } = props
  const { id, name, remote } = session
  // The result isn't used. `isAgentSession` below is a plain call, so it is asked again only when
  // this panel renders.
  useAgentPendingVersion()
  return (
    <ThreadPanel
      kind="session"
      sessionId={id}
      name={name}
      status={peekPanelStatus(state)}
      onClose={onClose}
      onOpenAsSession={() => onGoToSession(id)}
      onRename={next => renameSessionById(id, next)}
      titleEnd={remote && <RemoteHostMark compact host={remote.host} sessionId={id} cwd={remote.cwd} />}
      statusEnd={<LastActivity lastOutputAt={lastOutputAt} />}
    >
      {isAgentSession(session) ? (
        <PeekChat sessionId={id} onGoToSession={onGoToSession} />
      ) : (
        <ShellTail key={id} sessionId={id} />
      )}
    </ThreadPanel>
  )
}
