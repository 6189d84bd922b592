import type { Broadcast } from '../../bridge/types'
import type { DetectedCliSession } from '../../shared/agent-links'
import { type AgentKind, agentNamed, can } from '../../shared/agents'
import { decideAgentCommand, type ResolveAlias } from '../../shared/commands/agent-command'
import { isQuotable } from '../../shared/commands/agent-folder'
import { findSession, type SessionEntry, sessionFolder } from '../../shared/records/lists'
import type { ConversationLink, TerminalSession } from '../../shared/records/workspaces'
import { splitWords } from '../agent-programs/processes/process-table'
import { realPath } from '../disk/paths'
import { type RecordStore, storedEntry, storedSession, storedWorkspaces } from '../records/store'
import { claudeStart, claudeStartIn, startsClaude, wasStartedBy, withoutResume } from './started-command'

/** The link between a session and its agent's conversation, kept on the session's record. */
export class ConversationLinks {
  /** Sessions that began without the conversation that they had, each with the folder that it was looked for in. */
  lost = new Map<string, string>()

  constructor(
    private readonly store: RecordStore,
    private readonly resolveAlias: ResolveAlias,
    private readonly broadcast: Broadcast,
    /** The last command that was entered in a terminal before a time: empty when it can't be told, null without one. */
    private readonly enteredBefore: (terminalId: string, time: number) => string | null = () => null,
  ) {}

  /** Links a conversation that was found for a terminal. Remote sessions keep theirs with their target. */
  readonly persistDetectedSession = (detected: DetectedCliSession): void => this.persist(detected)

  /** `isCertain`: the agent surely came from that command, whatever is known of it. */
  private persist(detected: DetectedCliSession, isCertain = false): void {
    const { terminalId, cliToolName, cliSessionId, baseCommand, folder } = detected
    const workspaces = storedWorkspaces(this.store)
    const found = findSession(workspaces, terminalId)
    if (!found || found.session.remote) return
    const before = found.session.cliSessionId
    if (before && before !== cliSessionId) this.lost.delete(terminalId)
    found.session.cliSessionId = cliSessionId
    found.session.cliToolName = cliToolName
    found.session.cliFolder = folder
    if (!can(cliToolName, 'keepFlags')) {
      found.session.cliCommand = baseCommand
    } else {
      const decision = decideAgentCommand(baseCommand, cliToolName, this.resolveAlias)
      if (decision.recognized || isCertain) found.session.cliCommand = decision.storedCommand
    }
    this.store.set('workspaces', workspaces)
    this.notify(found)
  }

  /** The Claude Code in a terminal shows this conversation, also after the person switched to it there. */
  readonly noteClaudeConversation = async (
    terminalId: string,
    cliSessionId: string,
    runsIn: string | null,
    startedAt = 0,
  ): Promise<void> => {
    const folder = await this.folderElsewhere(terminalId, runsIn)
    const session = storedSession(this.store, terminalId)
    if (!session) return
    const isThere = runsIn === null || session.cliFolder === folder
    const isLinked = session.cliSessionId === cliSessionId && isThere
    const { initialCommand = '' } = session
    const known = session.cliToolName === 'claude' ? session.cliCommand : undefined
    const usual = known || (startsClaude(initialCommand, this.resolveAlias) ? initialCommand : 'claude')
    const line = this.enteredBefore(terminalId, startedAt)
    const lines = initialCommand.trim().split('\n')
    const isLast = lines.length > 1 && lines.at(-1)!.trim() === line
    const entered = isLast ? claudeStartIn(initialCommand, this.resolveAlias) : line
    // A script or a function of the person's, which has its own model, flags and keys.
    const isOther = !isLinked && !!entered && !startsClaude(entered, this.resolveAlias)
    const baseCommand = isOther ? withoutResume(entered) : claudeStart(entered, usual, this.resolveAlias)
    if (isLinked && baseCommand === usual) return
    this.link(session, { terminalId, cliToolName: 'claude', cliSessionId, baseCommand, folder }, isOther)
  }

  /** Answers whether there is such a session to link. */
  update(
    workspaceId: string,
    sessionId: string,
    cliSessionId: string,
    cliToolName: string,
    cliCommand?: string,
  ): boolean {
    const workspaces = storedWorkspaces(this.store)
    const found = findSession(workspaces, sessionId)
    const agent = agentNamed(cliToolName)
    if (found?.workspace.id !== workspaceId || found.session.remote || !agent) return false
    console.log(`[update-session-cli-info] Persisting cliSessionId=${cliSessionId} for session=${sessionId}`)
    found.session.cliSessionId = cliSessionId
    found.session.cliToolName = agent
    delete found.session.cliFolder
    if (cliCommand !== undefined) found.session.cliCommand = cliCommand
    this.store.set('workspaces', workspaces)
    this.notify(found)
    return true
  }

  clear(workspaceId: string, sessionId: string): boolean {
    const workspaces = storedWorkspaces(this.store)
    const found = findSession(workspaces, sessionId)
    if (found?.workspace.id !== workspaceId) return false
    unlink(found.session)
    delete found.session.missingLinks
    this.lost.delete(sessionId)
    this.store.set('workspaces', workspaces)
    return true
  }

  linkOf(terminalId: string): ConversationLink {
    return linkIn(storedSession(this.store, terminalId) ?? {})
  }

  /** Gives a session a link back that it had before. */
  relink(terminalId: string, link: ConversationLink): void {
    const workspaces = storedWorkspaces(this.store)
    const found = findSession(workspaces, terminalId)
    if (!found) return
    Object.assign(found.session, link)
    this.store.set('workspaces', workspaces)
    this.notify(found)
  }

  /**
   * Links the conversation that an agent of this kind shows in a terminal. `baseCommand` starts it again, and `argv` is what it
   * runs with.
   */
  async noteConversation(
    cliToolName: AgentKind,
    terminalId: string,
    cliSessionId: string,
    baseCommand: string,
    runsIn: string | null,
    argv = baseCommand,
  ): Promise<void> {
    const folder = await this.folderElsewhere(terminalId, runsIn)
    const session = storedSession(this.store, terminalId)
    if (!session) return
    const isThere = runsIn === null || session.cliFolder === folder
    const isLinked = session.cliToolName === cliToolName && session.cliSessionId === cliSessionId
    if (isLinked && isThere && wasStartedBy(session.cliCommand ?? '', splitWords(argv), this.resolveAlias))
      return
    this.link(session, { terminalId, cliToolName, cliSessionId, baseCommand, folder })
  }

  /**
   * An agent was started there, and nobody can tell with which conversation. The linked one stays, but is gone on with by that
   * command: nobody gets back rights that they had given up.
   */
  async noteStart(agent: AgentKind, terminalId: string, command: string, argv: string): Promise<void> {
    const { cliToolName, cliSessionId, cliFolder = null } = this.linkOf(terminalId)
    if (cliToolName !== agent || !cliSessionId) return
    await this.noteConversation(agent, terminalId, cliSessionId, command, cliFolder, argv)
  }

  /**
   * An agent's folder, unless the session's terminal starts there, or its name can't be typed safely. Undefined also when it
   * can't be told.
   */
  async folderElsewhere(terminalId: string, folder: string | null): Promise<string | undefined> {
    const found = storedEntry(this.store, terminalId)
    if (!found || !folder || !isQuotable(folder)) return undefined
    const isStart = (await realPath(folder)) === (await realPath(sessionFolder(found)))
    return isStart ? undefined : folder
  }

  private link(session: TerminalSession, detected: DetectedCliSession, isCertain = false): void {
    const { terminalId, cliToolName, cliSessionId } = detected
    const before = session.cliSessionId ?? 'none'
    console.log(`[${cliToolName}-session] ${terminalId} → ${cliSessionId} (was ${before})`)
    this.persist(detected, isCertain)
  }

  private notify({ workspace, session }: SessionEntry): void {
    this.broadcast('cliSessionDetected', {
      workspaceId: workspace.id,
      sessionId: session.id,
      cliSessionId: session.cliSessionId,
      cliToolName: session.cliToolName,
      cliCommand: session.cliCommand,
    })
  }
}

/** The session's link alone. */
export function linkIn(session: ConversationLink): ConversationLink {
  const { cliSessionId, cliToolName, cliCommand, cliFolder } = session
  return { cliSessionId, cliToolName, cliCommand, cliFolder }
}

export function unlink(session: TerminalSession): void {
  delete session.cliSessionId
  delete session.cliToolName
  delete session.cliCommand
  delete session.cliFolder
}
