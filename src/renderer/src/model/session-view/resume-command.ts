import { decideAgentCommand } from '../../../../shared/commands/agent-command'
import { CONVERSATION_ID, OPENCODE_SESSION_ID } from '../../../../shared/conversation-ids'
import type { TerminalSession } from '../../../../shared/records/workspaces'

/** What resumes the session's agent conversation in a new shell; null when it has none that can be resumed. */
export function resumeCommandFor(session: TerminalSession): string | null {
  const { cliToolName, cliSessionId: id = '', cliCommand = '' } = session
  if (cliToolName === 'opencode') return OPENCODE_SESSION_ID.test(id) ? `opencode --session ${id}` : null
  if (!CONVERSATION_ID.test(id)) return null
  if (cliToolName === 'agy') return `agy --conversation ${id}`
  if (cliToolName !== 'claude' && cliToolName !== 'codex') return null
  const { inputCommand } = decideAgentCommand(cliCommand, cliToolName)
  return `${inputCommand} ${cliToolName === 'codex' ? 'resume' : '--resume'} ${id}`
}
