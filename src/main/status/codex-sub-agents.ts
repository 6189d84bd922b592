import { asRecord, type JsonRecord, parseRecord, textOf } from '../disk/json-record'
import { FileTails } from './file-tails'
import type { LinkedConversations } from './linked-conversations'

/** Where a conversation's file wasn't found, it is not looked for again before this time. */
const MISS_RETRY_MS = 5000
/** One that was killed never says that it has ended. */
const SILENCE_MS = 10 * 60_000

interface CodexSubAgentsDependencies {
  conversations: Pick<LinkedConversations, 'of'>
  /** The files of a conversation, the latest last. */
  locate(conversationId: string): string[]
  isInFront(terminalId: string): boolean
  now?(): number
}

/**
 * Whether the sub-agents of a Codex go on working behind its answer, of which its screen says nothing. Each has a conversation of
 * its own, and only that tells of one that failed.
 */
export class CodexSubAgents {
  private readonly started = new FileTails(agentsIn)
  private readonly turns = new FileTails(lastWorkAt)
  private readonly files = new Map<string, { path: string | undefined; at: number }>()

  constructor(private readonly deps: CodexSubAgentsDependencies) {}

  readonly areAtWork = (terminalId: string): boolean => {
    const conversation = this.deps.conversations.of(terminalId, 'codex')
    const agents = (conversation && this.read(this.started, conversation.id)) ?? []
    const isAtWork = (id: string) => this.now() - (this.read(this.turns, id) ?? 0) < SILENCE_MS
    return agents.some(isAtWork) && this.deps.isInFront(terminalId)
  }

  private now(): number {
    return this.deps.now?.() ?? Date.now()
  }

  private read<Found>(tails: FileTails<Found>, conversationId: string): Found | null {
    const now = this.now()
    let file = this.files.get(conversationId)
    if (!file || (!file.path && now - file.at >= MISS_RETRY_MS)) {
      file = { path: this.deps.locate(conversationId).at(-1), at: now }
      this.files.set(conversationId, file)
    }
    return file.path === undefined ? null : tails.read(file.path)
  }
}

/** What a conversation's records tell of its turns, the latest first. */
function* events(rollout: string): Generator<{ at: number; event: JsonRecord }> {
  for (const line of rollout.split('\n').reverse()) {
    const record = line.startsWith('{') ? parseRecord(line) : null
    if (record?.['type'] === 'event_msg')
      yield { at: Date.parse(textOf(record['timestamp'])), event: asRecord(record['payload']) }
  }
}

/** The conversations of the sub-agents that may still work. */
function agentsIn(rollout: string): string[] {
  const isDone = new Map<string, boolean>()
  for (const { event } of events(rollout)) {
    const { type, kind, agent_thread_id } = asRecord(event['item'])
    const id = textOf(agent_thread_id)
    if (type === 'SubAgentActivity' && !isDone.has(id)) isDone.set(id, kind === 'completed')
  }
  return [...isDone].flatMap(([id, done]) => (done ? [] : id))
}

/** When an agent last said something in a turn that hasn't ended, in milliseconds since the epoch; null without one. */
function lastWorkAt(rollout: string): number | null {
  let latest: number | null = null
  for (const { at, event } of events(rollout)) {
    latest ??= at
    if (event['type'] === 'task_started') break
    if (event['type'] === 'task_complete' || event['type'] === 'turn_aborted') return null
  }
  return latest
}
