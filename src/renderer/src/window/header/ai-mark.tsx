/*
 * Draws a small robot for a session whose `aiControl` is set, with the client's name in the
 * tooltip, and draws nothing for other sessions or when there is no session.
 */
import { Bot } from 'lucide-react'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import styles from './header.module.css'

/** An agent drives the session through the control API. */
export function AiMark({ session }: { session: TerminalSession | undefined }) {
  if (!session?.aiControl) return null
  const title = `AI connected — driven by ${session.aiControl.client}. Turn the AI Control API off in Settings to end its access.`
  return (
    <span className={styles.aiMark} role="img" aria-label="AI connected" title={title}>
      <Bot size={14} />
    </span>
  )
}
