import { asRecord, parseRecord, textOf } from '../disk/json-record'
import { FileTails } from './file-tails'
import type { LinkedConversations } from './linked-conversations'

/** Where a conversation's file wasn't found, it is not looked for again before this time. */
const MISS_RETRY_MS = 5000

interface CodexSubAgentsDependencies {
  conversations: Pick<LinkedConversations, 'of'>
  /** The files of a conversation, the latest last. */
  locate(conversationId: string): string[]
  /** Null before it is known. */
  isShellInFront(terminalId: string): boolean | null
  now?(): number
}

/**
 * Whether the sub-agents of a Codex go on working behind its answer, of which its screen says nothing. Each has a conversation of
 * its own, and only that tells of one that failed.
 */
export class CodexSubAgents {
  private readonly started = new FileTails(agentsIn)
  private readonly turns = new FileTails(isInTurn)
  private readonly files = new Map<string, { path: string | undefined; at: number }>()

  constructor(private readonly deps: CodexSubAgentsDependencies) {}

  readonly areAtWork = (terminalId: string): boolean => {
    const { conversations, isShellInFront } = this.deps
    const conversation = conversations.of(terminalId, 'codex')
    const agents = conversation ? this.read(this.started, conversation.id) : null
    return !!agents?.some(id => this.read(this.turns, id)) && isShellInFront(terminalId) === false
  }

  private read<Found>(tails: FileTails<Found>, conversationId: string): Found | null {
    const now = this.deps.now?.() ?? Date.now()
    let file = this.files.get(conversationId)
    if (!file || (!file.path && now - file.at >= MISS_RETRY_MS)) {
      file = { path: this.deps.locate(conversationId).at(-1), at: now }
      this.files.set(conversationId, file)
    }
    return file.path === undefined ? null : tails.read(file.path)
  }
}

/** What a conversation's records tell of itself, the latest first. */
function* events(rollout: string): Generator<Readonly<Record<string, unknown>>> {
  for (const line of rollout.split('\n').reverse()) {
    const record = line.startsWith('{') ? parseRecord(line) : null
    if (record?.['type'] === 'event_msg') yield asRecord(record['payload'])
  }
}

/** The conversations of the sub-agents that may still work. */
function agentsIn(rollout: string): string[] {
  const isDone = new Map<string, boolean>()
  for (const { item } of events(rollout)) {
    const { type, kind, agent_thread_id } = asRecord(item)
    const id = textOf(agent_thread_id)
    if (type === 'SubAgentActivity' && !isDone.has(id)) isDone.set(id, kind === 'completed')
  }
  return [...isDone].flatMap(([id, done]) => (done ? [] : id))
}

/** In a long turn, its beginning is out of reach. */
function isInTurn(rollout: string): boolean {
  for (const { type } of events(rollout)) {
    if (type === 'task_started') return true
    if (type === 'task_complete' || type === 'turn_aborted') return false
  }
  return true
}
