import { join } from 'node:path'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { readdirSync, statSync } from '../../disk/answering'
import { type JsonRecord, parseRecord, textOf } from '../../disk/json-record'
import { readBytes, withRegularFile } from '../../disk/regular-file'
import { finishGently } from '../../disk/steps'
import { type CodexRolloutMeta, readMeta } from './rollout-head'
import { allRollouts, dayFolders, isRolloutOf, rolloutsOf } from './rollouts'

/** In Codex's folder: a file for each conversation that somebody has open, the names of all, and what was said to them. */
export const LOCKS = 'thread-writer-locks'
const NAMES = 'session_index.jsonl'
const MESSAGES = 'history.jsonl'
/** Files are only ever added to, and the end tells what goes on now. */
const TAIL_BYTES = 256 * 1024
/** A conversation's own file comes with its first message, but a moment later. */
const FILE_AWAITED_MS = 30_000

export interface RunningConversation {
  id: string
  folder: string
  startedAt: number
  /** What the terminal's title calls it: its first message, until it has a name. */
  name: string
  /** The latest one last. */
  messages: readonly string[]
  lastMessageAt: number
}

/**
 * The conversations that some Codex has open, or had a moment ago. Where all Codexes share a server, nothing else tells of
 * them: it holds their files.
 */
export class RunningConversations {
  private seen = ''
  private running: RunningConversation[] = []
  /** What each began with; null for one that no person leads. */
  private readonly heads = new Map<string, CodexRolloutMeta | null>()

  /** Changes with every message and every name. */
  mark(codexHome: string): string {
    return [LOCKS, NAMES, MESSAGES]
      .map(name => statSync(join(codexHome, name), { throwIfNoEntry: false }))
      .map(file => `${file?.ino}:${file?.size}:${file?.mtimeMs}`)
      .join()
  }

  async read(codexHome: string, now = Date.now()): Promise<readonly RunningConversation[]> {
    const mark = this.mark(codexHome)
    if (mark === this.seen) return this.running
    const named = new Map(recordsIn(join(codexHome, NAMES)).map(record => [record['id'], record]))
    const messages = recordsIn(join(codexHome, MESSAGES))
    const running = lockedIds(codexHome).flatMap(id => {
      const own = messages.filter(message => message['session_id'] === id)
      const texts = own.map(message => textOf(message['text']))
      const { thread_name: name, updated_at: namedAt } = named.get(id) ?? {}
      // A person may have turned off that messages are kept there.
      const lastMessageAt =
        own.length > 0 ? Number(own.at(-1)!['ts']) * 1000 : Date.parse(textOf(namedAt)) || 0
      return texts[0] || name ? [{ id, name: textOf(name) || texts[0]!, messages: texts, lastMessageAt }] : []
    })
    const unknown = running.filter(({ id }) => !this.heads.has(id))
    const rollouts = unknown.length > 0 ? await finishGently(allRollouts(codexHome)) : []
    for (const { id, lastMessageAt } of unknown) {
      const file = rolloutsOf(rollouts, id).at(-1)
      const meta = file === undefined ? null : await readMeta(file)
      const isAwaited = (!file || meta === 'incomplete') && now - lastMessageAt < FILE_AWAITED_MS
      if (!isAwaited) this.heads.set(id, meta === 'incomplete' ? null : meta)
    }
    this.running = running.flatMap(conversation => {
      const head = this.heads.get(conversation.id)
      return head ? [{ ...conversation, folder: head.cwd, startedAt: head.startedAt }] : []
    })
    this.seen = running.every(({ id }) => this.heads.has(id)) ? mark : ''
    return this.running
  }
}

/** The conversations that were begun since a time, and in which nobody has said anything yet. */
export function emptyConversations(codexHome: string, since: number): string[] {
  return lockedIds(codexHome).filter(id => {
    const begunAt = statSync(join(codexHome, LOCKS, `${id}.lock`), { throwIfNoEntry: false })?.mtimeMs ?? 0
    const isWritten = () =>
      dayFolders(codexHome, begunAt).some(day => namesIn(day).some(name => isRolloutOf(name, id)))
    return begunAt >= since && !isWritten()
  })
}

function lockedIds(codexHome: string): string[] {
  // Older ones have no such folder, nor a server.
  const names = namesIn(join(codexHome, LOCKS))
  return names.map(name => name.replace(/\.lock$/, '')).filter(id => CONVERSATION_ID.test(id))
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function recordsIn(path: string): JsonRecord[] {
  const tail = withRegularFile(path, (file, { size }) =>
    readBytes(file, Math.max(0, size - TAIL_BYTES), size),
  )
  return (tail?.toString() ?? '').split('\n').flatMap(line => {
    const record = parseRecord(line)
    return record ? [record] : []
  })
}
