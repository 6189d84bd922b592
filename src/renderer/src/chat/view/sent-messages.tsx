import { Clock } from 'lucide-react'
import { CopyMine } from '../turns/copy-buttons'
import { UserText } from '../turns/user-text'
import styles from './chat-view.module.css'
import type { SentMessage } from './sent-store'

const CLOCK_MS = 5000

interface SentMessagesProps {
  messages: readonly SentMessage[]
  now: number
  /** Since the conversation was read, the agent may have taken up whatever has arrived. */
  isOld: boolean
  touch: boolean
}

/** Messages on their way into the conversation. */
export const SentMessages = ({ messages, now, isOld, touch }: SentMessagesProps) =>
  messages.map(({ id, text, at, waitMs }) => (
    <div key={id} className={styles.sent} data-turn="">
      {now - at >= CLOCK_MS && (!isOld || waitMs === Infinity) && (
        <Clock size={12} role="img" aria-label="Not written yet" />
      )}
      {/* As it stands there later: its lines mustn't break anew then. */}
      <UserText text={text}>{touch && <CopyMine text={text} />}</UserText>
    </div>
  ))
