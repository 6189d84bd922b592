import { Clock } from 'lucide-react'
import { UserText } from '../turns/user-text'
import styles from './chat-view.module.css'
import type { SentMessage } from './sent-store'

const CLOCK_MS = 5000

/** Messages on their way into the conversation. */
export const SentMessages = ({ messages, now }: { messages: readonly SentMessage[]; now: number }) =>
  messages.map(({ id, text, at }) => (
    <div key={id} className={styles.sent} data-turn="">
      {now - at >= CLOCK_MS && <Clock size={12} role="img" aria-label="Not written yet" />}
      <UserText text={text} />
    </div>
  ))
