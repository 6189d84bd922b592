import { AGENT_KINDS } from '../../shared/agents'
import { decideAgentCommand, type ResolveAlias } from '../../shared/commands/agent-command'
import type { CommandAgent } from '../../shared/commands/agent-flags'
import { commandIn } from '../../shared/commands/agent-folder'
import { agyStartCommand, opencodeStartCommand } from '../../shared/commands/plain-start-command'
import { withPreparationsOnly } from '../../shared/commands/preparations'
import { CONVERSATION_ID, OPENCODE_SESSION_ID } from '../../shared/conversation-ids'
import { findSession } from '../../shared/records/lists'
import type { TerminalSession } from '../../shared/records/workspaces'
import { isFolder } from '../disk/paths'
import { type RecordStore, storedWorkspaces } from '../records/store'

/** Brings the sessions' agent conversations back after a start: which ones are due, and what to type for them. */
export class SessionRestores {
  /** Sessions whose conversation is still to be resumed. */
  readonly pendingSessionRestores = new Set<string>()

  constructor(
    private readonly store: RecordStore,
    private readonly ensureShellAliases: () => Promise<void>,
    private readonly resolveAlias: ResolveAlias,
  ) {}

  /** To be called at start, after links without a conversation are gone. */
  markLinkedSessions(): void {
    for (const session of storedWorkspaces(this.store).flatMap(workspace => workspace.sessions)) {
      const isLinked = session.cliSessionId && AGENT_KINDS.some(kind => kind === session.cliToolName)
      if (isLinked) this.pendingSessionRestores.add(session.id)
    }
  }

  /** The command that resumes the session's conversation; null when it has none that can be resumed. */
  readonly getSessionResumeCommand = async (sessionId: string): Promise<string | null> => {
    await this.ensureShellAliases()
    const session = findSession(storedWorkspaces(this.store), sessionId)?.session
    const command = session ? await this.resumeCommand(session) : null
    if (command === null) this.pendingSessionRestores.delete(sessionId)
    const folder = session?.cliFolder
    return command !== null && folder && isFolder(folder) ? commandIn(folder, command) : command
  }

  readonly agentResumeCommand = async (
    agent: CommandAgent,
    conversationId: string,
    savedCommand = '',
  ): Promise<string> => {
    await this.ensureShellAliases()
    const { inputCommand } = decideAgentCommand(savedCommand, agent, this.resolveAlias)
    return `${inputCommand} ${agent === 'codex' ? 'resume' : '--resume'} ${conversationId}`
  }

  private async resumeCommand(session: TerminalSession): Promise<string | null> {
    const { cliToolName, cliSessionId = '', cliCommand } = session
    if (cliToolName === 'opencode') {
      if (!OPENCODE_SESSION_ID.test(cliSessionId)) return null
      return `${opencodeStartCommand(cliCommand)} --session ${cliSessionId}`
    }
    if (!CONVERSATION_ID.test(cliSessionId)) return null
    if (cliToolName === 'agy') return `${agyStartCommand(cliCommand)} --conversation ${cliSessionId}`
    if (cliToolName !== 'claude' && cliToolName !== 'codex') return null
    return withPreparationsOnly(await this.agentResumeCommand(cliToolName, cliSessionId, cliCommand))
  }
}
