import type {
  AgentConversationList,
  ConnectConversationRequest,
  ConnectedConversation,
  ConversationHolder,
} from '../../../shared/agent-conversations'
import { AGENTS, agentNamed, can } from '../../../shared/agents'
import {
  type AgentCommandDecision,
  decideAgentCommand,
  type ResolveAlias,
} from '../../../shared/commands/agent-command'
import type { CommandAgent } from '../../../shared/commands/agent-flags'
import { commandIn, isQuotable, leavesFolder } from '../../../shared/commands/agent-folder'
import { isPlainWord } from '../../../shared/commands/plain-start-command'
import { CONVERSATION_ID, isSameId } from '../../../shared/conversation-ids'
import type { TerminalSession } from '../../../shared/records/workspaces'
import type { ForegroundAgent } from '../../agent-programs/foreground-agent'
import { splitWords } from '../../agent-programs/processes/process-table'
import { asRecord } from '../../disk/json-record'
import { isFolderInTime, realPath } from '../../disk/paths'
import { Refusal } from '../../refusal'
import { beganTogether } from '../codex/session-locator'
import type { ConversationCandidate } from './candidate'
import { ConversationFiles, LIST_LIMIT } from './conversation-files'

interface ConversationLink {
  cliSessionId: string
  cliToolName: CommandAgent
  cliCommand: string
}

/** Each refuses by throwing a `Refusal`. */
export interface ConnectGuards {
  beforeConnect(sessionId: string): void
  /** Before a resume command may be typed ... */
  beforeResume(sessionId: string, front: ForegroundAgent['kind']): Promise<void>
  /** ... and once more right before it is. */
  beforeInput(sessionId: string): void
}

interface AgentConversationsDependencies extends ConnectGuards {
  /** Every stored session, with its folder. */
  sessions(): TerminalSession[]
  foreground(sessionId: string): Promise<ForegroundAgent>
  resolveAlias: ResolveAlias
  update(sessionId: string, link: ConversationLink): void
  /** Types into the session's terminal; false when there is none. */
  write(sessionId: string, text: string): boolean
  /** Told after a link was made by hand. */
  forget(sessionId: string): void
  codexHome(): string
  claudeConfigDir(): string
  now?(): number
}

interface ConnectHooks {
  /** The agent's start command, in place of the one that the session has. */
  baseCommand?: string
  /** Called before the resume command is typed. */
  beforeWrite?(): void
}

/** The conversations that ran in a session's folder, any of which can be linked to the session by hand. */
export class AgentConversations {
  private readonly files: ConversationFiles
  /** Two connects of one terminal would each find its prompt empty, and then both type. */
  private readonly connecting = new Map<string, Promise<unknown>>()

  constructor(private readonly dependencies: AgentConversationsDependencies) {
    this.files = new ConversationFiles(dependencies)
  }

  readonly list = async (sessionId: string): Promise<AgentConversationList> => {
    const { cwd, cliToolName, cliSessionId } = this.session(sessionId)
    const { now = Date.now, foreground } = this.dependencies
    const [front, codex, claude] = await Promise.all([
      foreground(sessionId),
      this.files.codexIn(cwd, now()),
      this.files.claudeIn(cwd),
    ])
    const candidates = new Map(
      [...codex.candidates, ...claude.candidates].map(found => [`${found.agent}:${found.id}`, found]),
    )
    const latest = [...candidates.values()].sort((a, b) => b.updatedAt - a.updatedAt)
    const sessions = this.dependencies.sessions()
    return {
      cwd,
      front: { kind: front.kind, runningId: front.runningId, startedAt: front.startedAt },
      current:
        can(cliToolName, 'keepFlags') && cliSessionId ? { agent: cliToolName, id: cliSessionId } : null,
      items: latest.slice(0, LIST_LIMIT).map(({ cwd: _, ...item }) => ({
        ...item,
        startedHere: hasStartedWith(front, item),
        linkedTo: holderOf(item, sessions, sessionId),
      })),
      truncated: codex.truncated || claude.truncated || latest.length > LIST_LIMIT,
    }
  }

  /** `input` comes from outside. */
  readonly connect = (
    sessionId: string,
    input: unknown,
    hooks: ConnectHooks = {},
  ): Promise<ConnectedConversation> => {
    const before = this.connecting.get(sessionId) ?? Promise.resolve()
    const connection = before.catch(() => {}).then(() => this.connectNow(sessionId, input, hooks))
    this.connecting.set(sessionId, connection)
    const settled = () => {
      if (this.connecting.get(sessionId) === connection) this.connecting.delete(sessionId)
    }
    connection.then(settled, settled)
    return connection
  }

  private async connectNow(
    sessionId: string,
    input: unknown,
    hooks: ConnectHooks,
  ): Promise<ConnectedConversation> {
    const { foreground, beforeConnect, beforeResume, beforeInput, update, forget, write } = this.dependencies
    const session = this.session(sessionId)
    if (session.remote) {
      const message = `This session runs on ${session.remote.host}; its conversation is found there.`
      throw new Refusal('remote_session', message)
    }
    const { agent, id, resume = false, force = false } = readRequest(input)
    beforeConnect(sessionId)

    const conversation = await this.files.find(agent, id, session.cwd)
    if (!conversation) {
      throw new Refusal('not_found', 'The conversation file is unavailable.')
    }
    const isElsewhere = (await realPath(conversation.cwd)) !== (await realPath(session.cwd))
    // Its folder may have been renamed since, and be this one.
    if (isElsewhere && (await isFolderInTime(conversation.cwd)) !== false) {
      const message = 'The conversation belongs to another working folder.'
      throw new Refusal('cwd_mismatch', message)
    }
    this.refuseLinkedElsewhere(sessionId, conversation)
    const front = await foreground(sessionId)
    refuseOtherAgent(front, conversation, force)

    const command = this.startCommand(agent, session, front, hooks.baseCommand)
    if (resume) {
      await beforeResume(sessionId, front.kind)
      const { kind } = await foreground(sessionId)
      if (front.kind !== 'shell' || kind !== 'shell') {
        throw new Refusal('not_shell', 'Resume requires an idle shell.')
      }
    }

    // No wait from here on: what is checked now still holds when the link is stored and the command typed.
    this.session(sessionId)
    if (resume) beforeInput(sessionId)
    this.refuseLinkedElsewhere(sessionId, conversation)
    const cliCommand = inFolder(session.cwd, command.storedCommand)
    update(sessionId, { cliSessionId: conversation.id, cliToolName: agent, cliCommand })
    forget(sessionId)
    if (!resume) return { status: 'connected', resumed: false, typed: false, cliCommand }

    hooks.beforeWrite?.()
    const typed = write(
      sessionId,
      `${inFolder(session.cwd, command.inputCommand)} ${AGENTS[agent].resume} ${conversation.id}`,
    )
    return { status: 'connected', resumed: false, typed, cliCommand }
  }

  private session(sessionId: string): TerminalSession {
    const session = this.dependencies.sessions().find(({ id }) => id === sessionId)
    if (session) return session
    throw new Refusal('unknown_session', 'The terminal session no longer exists.')
  }

  private refuseLinkedElsewhere(sessionId: string, conversation: ConversationCandidate): void {
    const linkedTo = holderOf(conversation, this.dependencies.sessions(), sessionId)
    if (!linkedTo) return
    const message = 'The conversation is linked to another terminal.'
    throw new Refusal('linked_elsewhere', message, { linkedTo })
  }

  /** What starts the agent again: as it was started for this session, if that is known. */
  private startCommand(
    agent: CommandAgent,
    session: TerminalSession,
    front: ForegroundAgent,
    baseCommand?: string,
  ): AgentCommandDecision {
    const decide = (command: string) => decideAgentCommand(command, agent, this.dependencies.resolveAlias)
    const known = baseCommand ?? (session.cliToolName === agent ? session.cliCommand : undefined)
    if (known) return decide(known)
    const running = front.kind === agent ? runningCommand(front) : ''
    const started = [session.initialCommand ?? '', running].filter(command => command !== '').map(decide)
    return started.find(({ recognized }) => recognized) ?? decide(agent)
  }
}

/** Agents find a conversation only in its own folder, and the start command may have led to another. */
function inFolder(folder: string, command: string): string {
  return leavesFolder(command) && isQuotable(folder) ? commandIn(folder, command) : command
}

/** The session that shows a conversation, other than the one that asks. */
function holderOf(
  { agent, id }: Pick<ConversationCandidate, 'agent' | 'id'>,
  sessions: readonly TerminalSession[],
  exceptId: string,
): ConversationHolder | null {
  const holder = sessions.find(
    session => session.id !== exceptId && session.cliToolName === agent && isSameId(session.cliSessionId, id),
  )
  return holder ? { sessionId: holder.id, name: holder.name } : null
}

function readRequest(input: unknown): ConnectConversationRequest {
  const { agent, id, resume, force } = asRecord(input)
  const chosen = agentNamed(agent)
  if (!can(chosen, 'keepFlags') || typeof id !== 'string' || !CONVERSATION_ID.test(id)) {
    throw new Refusal('invalid_id', 'Choose an agent conversation with a valid UUID.')
  }
  if (!isFlag(resume) || !isFlag(force)) {
    throw new Refusal('invalid_request', 'resume and force must be booleans.')
  }
  return { agent: chosen, id, resume, force }
}

function isFlag(value: unknown): value is boolean | undefined {
  return value === undefined || typeof value === 'boolean'
}

/** Refuses while the terminal shows an agent that has, or may have, another conversation open. */
function refuseOtherAgent(front: ForegroundAgent, conversation: ConversationCandidate, force: boolean): void {
  const { kind, runningId } = front
  if (kind === 'unknown') {
    const message = 'Cannot verify the foreground program. Try again before connecting.'
    throw new Refusal('foreground_unknown', message)
  }
  const isOther =
    conversation.agent === 'claude' || (runningId !== null && !isSameId(runningId, conversation.id))
  if (kind === 'claude' || (kind === 'codex' && isOther)) {
    const message = 'Exit the running agent before linking another conversation.'
    throw new Refusal('agent_running', message, { runningId })
  }
  if (kind === 'codex' && runningId === null && !force && !hasStartedWith(front, conversation)) {
    const message = 'The conversation may differ from the running Codex. Confirm Connect anyway.'
    throw new Refusal('not_started_here', message)
  }
}

/** Whether a conversation began when the agent in front did. */
function hasStartedWith(
  { kind, startedAt }: ForegroundAgent,
  conversation: Pick<ConversationCandidate, 'agent' | 'startedAt'>,
): boolean {
  return kind === conversation.agent && startedAt !== null && beganTogether(conversation.startedAt, startedAt)
}

/** A process's arguments have lost their quoting: they are of use only where none was needed. */
function runningCommand({ argv = '' }: ForegroundAgent): string {
  return splitWords(argv).every(isPlainWord) ? argv : ''
}
