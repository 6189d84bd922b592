import { asRecord, type JsonRecord } from '../../disk/json-record'
import { messageContent } from './blocks'
import { isCommandEntry } from './commands'
import { claudePeerNotice } from './peers'
import { claudeImages } from './pictures'
import { tamlinPrompt } from './tamlin'

/** The bytes from a start up to, not including, an end. */
export type Span = readonly [start: number, end: number]

/** The parent of a conversation's first entry. */
const ROOT = Symbol('root')

interface PendingSpan {
  range: Span
  /** The entries that descend from the slash command that opened the span. */
  line: Set<string>
}

/**
 * Finds the entries of a transcript that the person took back. Every entry names its parent; a prompt whose
 * parent is not the newest entry starts a new branch there, and what stands between the two is off it.
 */
export class ClaudeBranch {
  private last: string | null = null
  /** The byte just past each entry's line. */
  private readonly ends = new Map<string, number>()
  /** Where the agent's entries start, rising. */
  private readonly answers: number[] = []
  private readonly forks: Span[] = []
  /** Opened by a slash command; hidden only while the conversation goes on from there. */
  private pending: PendingSpan | null = null
  private known = '[]'

  /** Whether other spans are hidden now than at the last call. */
  changed(): boolean {
    const spans = JSON.stringify(this.hidden())
    if (spans === this.known) return false
    this.known = spans
    return true
  }

  /** The stretches between two bytes that are on the branch. */
  visible(from: number, to: number): Span[] {
    const ranges: Span[] = []
    let start = from
    for (const [hiddenFrom, hiddenTo] of this.hidden().toSorted((one, other) => one[0] - other[0])) {
      if (hiddenFrom > start) ranges.push([start, Math.min(hiddenFrom, to)])
      start = Math.max(start, hiddenTo)
    }
    if (start < to) ranges.push([start, to])
    return ranges
  }

  private hidden(): Span[] {
    const { pending, last } = this
    return pending && last !== null && pending.line.has(last) ? [...this.forks, pending.range] : this.forks
  }

  /**
   * Takes the entry on the next line, which stands at [start, end) of the file; null when the line is broken. The
   * reading began at the floor.
   */
  follow(entry: JsonRecord | null, start: number, end: number, floor: number): void {
    if (!entry) {
      // The entry that it held may be the parent of the next one.
      this.last = null
      return
    }
    const { uuid } = entry
    if (typeof uuid !== 'string' || entry.isSidechain === true) return

    const parent = parentOf(entry)
    const pending = this.pending
    const inLine = pending !== null && typeof parent === 'string' && pending.line.has(parent)
    const leaves = this.last !== null && parent !== null && parent !== this.last
    // Most entries just go on from the one before: what they are then makes no difference.
    const prompt = (pending !== null || leaves) && opensClaudeTurn(entry)

    if (pending && inLine && !prompt) pending.line.add(uuid)
    if (pending && prompt) {
      if (inLine) this.forks.push(pending.range)
      this.pending = null
    }
    if (leaves && (prompt || isCommandEcho(entry))) {
      const from = parent === ROOT ? floor : this.ends.get(parent)
      if (from !== undefined) this.leave([Math.max(from, floor), start], prompt ? null : uuid)
    }
    if (entry.type === 'assistant') this.answers.push(start)
    this.ends.set(uuid, end)
    this.last = uuid
  }

  /** Only a span that holds an answer is worth hiding: a prompt sent twice is the parser's business. */
  private leave(span: Span, command: string | null): void {
    if (!answeredBetween(this.answers, ...span)) return
    if (command === null) this.forks.push(span)
    else this.pending = { range: span, line: new Set([command]) }
  }
}

function parentOf(entry: JsonRecord): string | typeof ROOT | null {
  const { parentUuid, logicalParentUuid } = entry
  if (typeof parentUuid === 'string') return parentUuid
  if (parentUuid !== null) return null
  return typeof logicalParentUuid === 'string' ? logicalParentUuid : ROOT
}

/** Whether one of the rising starts lies in [from, to). */
function answeredBetween(starts: readonly number[], from: number, to: number): boolean {
  let low = 0
  let high = starts.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (starts[middle]! < from) low = middle + 1
    else high = middle
  }
  return low < starts.length && starts[low]! < to
}

/** Whether an entry is something that a person, or another session, said to the agent. */
export function opensClaudeTurn(entry: JsonRecord): boolean {
  if (claudePeerNotice(entry)) return true
  if (entry.type !== 'user' || entry.isMeta || entry.isCompactSummary) return false
  const content = messageContent(entry)
  if (typeof content === 'string') return !isCommandEntry(content, entry)
  if (!Array.isArray(content)) return false

  const own = tamlinPrompt(entry, content).own.map(asRecord)
  const says = own.some(({ type, text }) => {
    const words = type === 'text' && typeof text === 'string' ? text.trim() : ''
    return words !== '' && !isCommandEntry(words, entry)
  })
  if (says) return true
  const answersCall = content.some(block => asRecord(block).type === 'tool_result')
  return !answersCall && claudeImages(entry.uuid, own).length > 0
}

const COMMAND_ECHO = /^\s*(?:<command-message>[^<]*<\/command-message>\s*)?<command-name>\//

function isCommandEcho(entry: JsonRecord): boolean {
  const { type, subtype, isMeta } = entry
  const text =
    type === 'system' && subtype === 'local_command'
      ? entry.content
      : type === 'user' && !isMeta
        ? messageContent(entry)
        : undefined
  return typeof text === 'string' && COMMAND_ECHO.test(text)
}
