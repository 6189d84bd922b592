import { CircleAlert, Clock } from 'lucide-react'
import { MAX_CHAT_TEXT_LENGTH } from '../../../../shared/conversation/chat-result'
import { classes } from '../../ui/classes'
import type { Attachment } from './attachments'
import type { Notice } from './composer-state'
import styles from './notes.module.css'

/** What became of a message. */
export const NoticeLine = ({ tone, text }: Notice) => (
  <div className={classes(styles.notice, styles[tone])} role={tone === 'error' ? 'alert' : 'status'}>
    {tone === 'error' ? <CircleAlert size={14} /> : <Clock size={14} />}
    {text}
  </div>
)

/** For whoever wanted to send before the files were there. */
export function FilesNote({ attachments }: { attachments: readonly Attachment[] }) {
  // The file itself says so.
  if (attachments.some(({ state }) => state === 'error')) return null
  const [files, are] = attachments.length > 1 ? ['files', 'are'] : ['file', 'is']
  const text = attachments.some(({ state }) => state === 'attaching')
    ? `Not sent yet: wait for the ${files}, then send again.`
    : `The ${files} ${are} ready. Send your message now.`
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
