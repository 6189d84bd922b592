import { AGENTS, type AgentKind, agentNamed, canResume } from '../../shared/agents'
import { decideAgentCommand, type ResolveAlias } from '../../shared/commands/agent-command'
import { commandIn } from '../../shared/commands/agent-folder'
import { withPreparationsOnly } from '../../shared/commands/preparations'
import { resumeCommand } from '../../shared/commands/resume-command'
import { givesTask, startsAgent } from '../../shared/commands/starts-agent'
import type { TerminalSession } from '../../shared/records/workspaces'
import { isFolderInTime } from '../disk/paths'
import { type RecordStore, storedSession, storedWorkspaces } from '../records/store'

/** Brings the sessions' agent conversations back after a start: which ones are due, and what to type for them. */
export class SessionRestores {
  /** Sessions whose conversation is still to be resumed. */
  readonly pendingSessionRestores = new Set<string>()
  /** Sessions of earlier runs of Orvane, whose first commands ran there. */
  private earlierSessions: ReadonlySet<string> = new Set()

  constructor(
    private readonly store: RecordStore,
    private readonly ensureShellAliases: () => Promise<void>,
    private readonly resolveAlias: ResolveAlias,
    private readonly isClaudeNew: () => boolean,
  ) {}

  /** To be called at start, after links without a conversation are gone. */
  markLinkedSessions(): void {
    const sessions = storedWorkspaces(this.store).flatMap(workspace => workspace.sessions)
    this.earlierSessions = new Set(sessions.map(({ id }) => id))
    for (const session of sessions) {
      if (session.cliSessionId && agentNamed(session.cliToolName)) this.pendingSessionRestores.add(session.id)
    }
  }

  /** The command that resumes the session's conversation; null when it has none that can be resumed. */
  readonly getSessionResumeCommand = async (sessionId: string): Promise<string | null> => {
    await this.ensureShellAliases()
    const session = storedSession(this.store, sessionId)
    const command = session ? await this.resumeCommand(session) : null
    if (command === null) this.pendingSessionRestores.delete(sessionId)
    const folder = session?.cliFolder
    return command !== null && folder && (await isFolderInTime(folder)) ? commandIn(folder, command) : command
  }

  /** Whether that command is only put at the prompt. */
  resumeWaits(sessionId: string): boolean {
    const session = storedSession(this.store, sessionId)
    return session !== undefined && this.ownStart(session) !== null
  }

  /**
   * Whether a session's first command is only put at its prompt. What an agent or a script ran there once, such as
   * publishing something, may not run again by itself, and nor may an agent's task. People choose theirs as templates.
   */
  readonly firstCommandWaits = async (sessionId: string): Promise<boolean> => {
    if (!this.earlierSessions.has(sessionId)) return false
    await this.ensureShellAliases()
    const { initialCommand = '', templateId } = storedSession(this.store, sessionId) ?? {}
    if (givesTask(initialCommand, this.resolveAlias)) return true
    return !templateId && !startsAgent(initialCommand, this.resolveAlias)
  }

  readonly agentResumeCommand = async (
    agent: AgentKind,
    conversationId: string,
    savedCommand = '',
  ): Promise<string> => {
    await this.ensureShellAliases()
    return resumeCommand(agent, conversationId, savedCommand, this.resolveAlias)
  }

  /**
   * The person's own command that started Claude Code, such as a script with a model, flags and keys. Only they know whether it
   * goes on with a conversation, so they press Enter.
   */
  private ownStart({ cliToolName, cliCommand = '' }: TerminalSession): string | null {
    if (cliToolName !== 'claude' || cliCommand.trim() === '') return null
    return decideAgentCommand(cliCommand, 'claude', this.resolveAlias).recognized ? null : cliCommand.trim()
  }

  private async resumeCommand(session: TerminalSession): Promise<string | null> {
    const { cliToolName, cliSessionId, cliCommand } = session
    if (!canResume(cliToolName, cliSessionId)) return null
    const start = this.ownStart(session)
    if (start) return `${start} ${AGENTS.claude.resume} ${cliSessionId}`
    const command = withPreparationsOnly(
      await this.agentResumeCommand(cliToolName!, cliSessionId!, cliCommand),
    )
    // It refuses to go on with a conversation in which nothing was said, but begins one with the same id.
    return cliToolName === 'claude' && this.isClaudeNew()
      ? command.replace(` ${AGENTS.claude.resume} `, ' --session-id ')
      : command
  }
}
