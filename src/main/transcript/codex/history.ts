import { UUID_LIKE } from '../../../shared/conversation-ids'
import { rolloutsOf } from '../../agent-programs/codex/rollouts'
import { asRecord, isRecord, type JsonRecord, parseRecord } from '../../disk/json-record'
import { readBytes, withRegularFile } from '../../disk/regular-file'
import type { Steps } from '../../disk/steps'
import type { TranscriptSegment } from '../file-cursor'

const MAX_CHAIN_DEPTH = 32
const ROLLOUT_HEADER_BYTES = 256 * 1024
const COUNT_BYTES = 4 * 1024 * 1024
const MAX_KNOWN_COUNTS = 256

const LINE_FEED = 10

/** The point in another thread's file from which a rollout goes on. */
interface Cut {
  thread: string
  /** How many of the thread's records, from its very first, the continued history holds. */
  ordinal: number
  /** The byte just past the last of them. */
  end: number
}

/**
 * Finds the files that hold a Codex thread. Going back, or forking, starts a new file that names the point in an
 * older one from which it goes on; what stands after that point was discarded.
 */
export class CodexHistory {
  /** Line feeds before a cut, by file and cut. They never change, so no count goes stale. */
  private readonly linesBeforeCut = new Map<string, number>();

  /** A thread's segments in reading order, from all rollout files there are. */
  *segments(rollouts: readonly string[], id: string): Steps<TranscriptSegment[]> {
    const files = rolloutsOf(rollouts, id)
    const newest = files.at(-1)
    if (newest === undefined || Object.keys(historyBase(newest)).length === 0) {
      return files.map(path => ({ path }))
    }
    const chain = yield* this.continued(rollouts, newest)
    return [...chain.reverse(), { path: newest }]
  }

  /** The segments that a rollout continues, newest first. */
  private *continued(rollouts: readonly string[], newest: string): Steps<TranscriptSegment[]> {
    const chain: TranscriptSegment[] = []
    const known = new Set([newest])
    let current = newest
    while (chain.length < MAX_CHAIN_DEPTH) {
      const cut = cutOf(historyBase(current))
      if (!cut) break
      const holders: string[] = []
      for (const path of rolloutsOf(rollouts, cut.thread)) {
        if (!known.has(path) && (yield* this.holdsCut(path, cut))) holders.push(path)
      }
      // Never guessed: with no file, or with several that fit, less history is shown.
      const [path] = holders
      if (path === undefined || holders.length > 1) break
      chain.push({ path, end: cut.end })
      known.add(path)
      current = path
    }
    return chain
  }

  private *holdsCut(path: string, { ordinal, end }: Cut): Steps<boolean> {
    const header = rolloutHeader(path)
    if (!header) return false
    const first = asRecord(header.history_base).end_ordinal_exclusive
    const lines = ordinal - (isPosition(first) ? first : 0)
    return lines > 0 && (yield* this.linesBefore(path, end)) === lines
  }

  /** The line feeds before a byte; -1 when there is no line feed right before it. */
  private *linesBefore(path: string, end: number): Steps<number> {
    const file = withRegularFile(path, (fd, { dev, ino }) => ({
      key: `${dev}:${ino}:${end}`,
      cut: readBytes(fd, end - 1, end)[0] === LINE_FEED,
    }))
    if (!file?.cut) return -1
    let count = this.linesBeforeCut.get(file.key)
    if (count !== undefined) return count

    count = 0
    for (let start = 0; start < end; start += COUNT_BYTES) {
      const bytes = withRegularFile(path, fd => readBytes(fd, start, Math.min(start + COUNT_BYTES, end)))
      count += countLineFeeds(bytes ?? Buffer.alloc(0))
      yield
    }
    this.linesBeforeCut.set(file.key, count)
    if (this.linesBeforeCut.size > MAX_KNOWN_COUNTS) {
      const [oldest] = this.linesBeforeCut.keys()
      this.linesBeforeCut.delete(oldest!)
    }
    return count
  }
}

function historyBase(path: string): JsonRecord {
  return asRecord(rolloutHeader(path)?.history_base)
}

function cutOf(base: JsonRecord): Cut | null {
  const { thread_id: thread, end_ordinal_exclusive: ordinal, end_byte_offset: end } = base
  if (typeof thread !== 'string' || !UUID_LIKE.test(thread)) return null
  return Number.isSafeInteger(ordinal) && isPosition(end) ? { thread, ordinal: ordinal as number, end } : null
}

function isPosition(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0
}

/** What the first line of a rollout says about the file; null when it says nothing, or not yet. */
function rolloutHeader(path: string): JsonRecord | null {
  const head = withRegularFile(path, file => readBytes(file, 0, ROLLOUT_HEADER_BYTES))
  const record = head && parseRecord(head.toString().split('\n', 1)[0]!)
  if (record?.type !== 'session_meta') return null
  return isRecord(record.payload) ? record.payload : {}
}

function countLineFeeds(bytes: Buffer): number {
  let count = 0
  for (let at = bytes.indexOf(LINE_FEED); at !== -1; at = bytes.indexOf(LINE_FEED, at + 1)) count++
  return count
}
