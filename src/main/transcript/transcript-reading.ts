import type { TranscriptMeta } from '../../shared/conversation/metadata'
import type { ConversationTurn } from '../../shared/conversation/turns'
import { type JsonRecord, parseRecord } from '../disk/json-record'
import type { Steps } from '../disk/steps'
import { ClaudeBranch } from './claude/branch'
import { FileCursor, type Line, type TranscriptSegment } from './file-cursor'
import { FORMATS, type TranscriptAgent } from './formats'
import type { RecordParser } from './parser'

export interface TranscriptReadResult {
  /** Shared between the callers: whoever marks a turn copies it first. */
  turns: readonly ConversationTurn[]
  /** The start of a long conversation was left out. */
  truncated: boolean
  /** Whether the turns may differ from the answer before. */
  changed: boolean
  meta: TranscriptMeta | null
}

/** The newest bytes of a conversation, which are all that its first read takes. */
const MAX_FIRST_READ_BYTES = 16 * 1024 * 1024

/** What was read of one conversation's files so far. */
export class TranscriptReading {
  private readonly cursors: FileCursor[]
  private content: Content
  /** Finds what the person took back; only Claude Code keeps that in the same file. */
  private readonly branch: ClaudeBranch | null
  /** The content holds lines that are off the branch, or misses some that are on it. */
  private astray = false
  /** The byte of the first file at which the reading began. */
  private floor = 0
  private truncated = false
  private grown = false
  private turns: readonly ConversationTurn[] | null = null
  /** When the files were looked for, in milliseconds since the epoch. */
  locatedAt = Date.now()

  constructor(
    readonly agent: TranscriptAgent,
    readonly id: string,
    segments: readonly TranscriptSegment[],
    private readonly firstReadBytes = MAX_FIRST_READ_BYTES,
  ) {
    this.cursors = segments.map(segment => new FileCursor(segment))
    this.content = new Content(agent)
    this.branch = agent === 'claude' ? new ClaudeBranch() : null
  }

  get files(): string[] {
    return this.cursors.map(cursor => cursor.segment.path)
  }

  /** Takes over a newer list of the files when it only goes on from the one known. */
  extend(segments: readonly TranscriptSegment[]): boolean {
    const goesOn = this.cursors.every(({ segment }, index) => {
      const newer = segments[index]
      return newer?.path === segment.path && newer.end === segment.end
    })
    if (!goesOn) return false
    for (const segment of segments.slice(this.cursors.length)) this.cursors.push(new FileCursor(segment))
    return true
  }

  /** Reads what was added since the last time. */
  *advance(): Steps<void> {
    for (const cursor of this.cursors) cursor.look()
    if (this.cursors.every(cursor => cursor.offset === 0)) this.skipOldest()
    for (const cursor of this.cursors) {
      for (let lines = cursor.readLines(); lines; lines = cursor.readLines()) {
        this.take(lines)
        this.grown = true
        yield
      }
    }
    if (this.astray) yield* this.readAgain()
  }

  answer(): TranscriptReadResult {
    const changed = this.grown || !this.turns
    if (!this.turns || this.grown) {
      const tail = this.cursors.map(cursor => cursor.tail).join('\n')
      this.turns = this.content.parser.snapshot(tail, this.turns ?? [])
      this.grown = false
    }
    return { turns: this.turns, truncated: this.truncated, changed, meta: this.content.meta }
  }

  /** Of a conversation longer than the budget only the newest part is read. */
  private skipOldest(): void {
    let budget = this.firstReadBytes
    for (const cursor of this.cursors.toReversed()) {
      if (cursor.size > budget) {
        cursor.skipTo(cursor.size - budget)
        this.truncated = true
      }
      budget = Math.max(0, budget - cursor.size)
    }
    this.floor = this.cursors[0]?.offset ?? 0
  }

  private take(lines: Iterable<Line>): void {
    for (const { text, start, end } of lines) {
      const record = parseRecord(text)
      if (record || text.includes('"uuid"')) this.branch?.follow(record, start, end, this.floor)
      if (record && !this.astray) this.content.take(record)
    }
    if (this.branch?.changed()) this.astray = true
  }

  /** Builds the content anew from the lines that are on the branch. */
  private *readAgain(): Steps<void> {
    const [{ segment, lineStart }] = this.cursors as [FileCursor]
    const content = new Content(this.agent)
    for (const [start, end] of this.branch!.visible(this.floor, lineStart)) {
      const cursor = new FileCursor({ path: segment.path, end })
      cursor.look()
      cursor.offset = start
      for (let lines = cursor.readLines(); lines; lines = cursor.readLines()) {
        for (const { text } of lines) {
          const record = parseRecord(text)
          if (record) content.take(record)
        }
        yield
      }
    }
    this.content = content
    this.astray = false
  }
}

/** What an agent's lines tell: turns and metadata. */
class Content {
  readonly parser: RecordParser
  meta: TranscriptMeta | null = null

  constructor(private readonly agent: TranscriptAgent) {
    this.parser = FORMATS[agent].newParser()
  }

  take(record: JsonRecord): void {
    this.parser.take(record)
    this.meta = FORMATS[this.agent].foldMeta(this.meta, record)
  }
}
