import { CircleAlert, Clock } from 'lucide-react'
import { MAX_CHAT_TEXT_LENGTH } from '../../../../shared/conversation/chat-result'
import { classes } from '../../ui/classes'
import { TextButton } from '../text-button'
import type { Attachment } from './attachments'
import type { Notice } from './composer-state'
import styles from './notes.module.css'

interface NoticeLineProps extends Notice {
  onOpenTerminal?(): void
}

/** What became of a message. */
export const NoticeLine = ({ tone, text, leadsToTerminal, onOpenTerminal }: NoticeLineProps) => (
  <div className={classes(styles.notice, styles[tone])} role={tone === 'error' ? 'alert' : 'status'}>
    {tone === 'error' ? <CircleAlert size={14} /> : <Clock size={14} />}
    <span>
      {text}
      {leadsToTerminal && (
        <>
          {' '}
          <TextButton onClick={onOpenTerminal}>Open the terminal</TextButton>
        </>
      )}
    </span>
  </div>
)

interface FilesNoteProps {
  attachments: readonly Attachment[]
  /** The message goes with them once they are there. */
  isHeld: boolean
  /** Those without which the next message goes. */
  missed: readonly number[]
}

/** What the message waits for, and what it would lack. */
export function FilesNote({ attachments, isHeld, missed }: FilesNoteProps) {
  const failed = attachments.find(({ state }) => state === 'error')
  if (failed) {
    const goes = missed.includes(failed.id) ? ' Your message was not sent: send it again to do without.' : ''
    return <NoticeLine tone="error" text={`“${failed.name}”: ${failed.error}${goes}`} />
  }
  if (!isHeld) return null
  const text = attachments.length > 1 ? 'Goes when the files are there.' : 'Goes when the file is there.'
  return <NoticeLine tone="info" text={text} />
}

/** From here on, the box says how many characters are left. */
const NEAR_LIMIT = 0.9

/** What keeps the message from being sent, or soon will. */
export function Hint({ isAttaching, length }: { isAttaching: boolean; length: number }) {
  const left = MAX_CHAT_TEXT_LENGTH - length
  if (isAttaching) return <span className={styles.hint}>Attaching…</span>
  if (left < 0) {
    const surplus = `${(-left).toLocaleString()} characters over the limit`
    return <span className={`${styles.hint} ${styles.error}`}>{surplus}</span>
  }
  if (length <= MAX_CHAT_TEXT_LENGTH * NEAR_LIMIT) return null
  return <span className={styles.hint}>{left.toLocaleString()} characters left</span>
}
