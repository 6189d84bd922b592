import { closeSync, readSync, type Stats } from 'node:fs'
import { openSync, statSync } from '../disk/answering'

/** The part of a file that belongs to a conversation: up to `end`, or the whole file. */
export interface TranscriptSegment {
  path: string
  end?: number
}

/** A complete line, which stands at [start, end) of its file; the end includes the line feed. */
export interface Line {
  text: string
  start: number
  end: number
}

/** The largest single read of new lines, and so the longest that other work has to wait. */
const CHUNK_BYTES = 256 * 1024
/** How many bytes before the read position are remembered in order to notice a rewritten file. */
const MARK_BYTES = 64

const LINE_FEED = 10
const NOTHING = Buffer.alloc(0)

/** Every read goes through here: a new buffer for each would keep the garbage collector busy. */
const chunk = Buffer.allocUnsafeSlow(CHUNK_BYTES)

/** The file no longer begins with what was read of it. */
export class TranscriptReplacedError extends Error {
  readonly code = 'SHRUNK'
  constructor() {
    super('transcript shrank or was replaced')
  }
}

/** Reads a growing file of lines, each line once and only when it is complete. */
export class FileCursor {
  /** Bytes of the file consumed so far, those of the unfinished last line included. */
  offset = 0
  /** How far the segment reached at the last look. */
  size = 0
  /** The unfinished last line, in pieces. */
  private carried: Buffer[] = []
  private known: Stats | undefined
  /** The bytes before the read position. */
  private mark: Buffer = NOTHING

  constructor(readonly segment: TranscriptSegment) {}

  /** Where the unfinished last line starts. */
  get lineStart(): number {
    return this.carried.reduce((start, piece) => start - piece.length, this.offset)
  }

  /** The unfinished last line; a character that is half written shows as a replacement character. */
  get tail(): string {
    return Buffer.concat(this.carried).toString()
  }

  /** Sees how far the file reaches now. Fails when what was read of it is no longer there. */
  look(): void {
    const { path, end = Number.POSITIVE_INFINITY } = this.segment
    const status = statSync(path, { throwIfNoEntry: false })
    this.size = Math.min(status?.size ?? 0, end)
    if (this.size < this.offset || (status && this.isReplaced(status))) throw new TranscriptReplacedError()
    this.known = status
  }

  private isReplaced(status: Stats): boolean {
    if (this.offset === 0 || !this.known) return false
    if (status.ino !== this.known.ino) return true
    if (status.mtimeMs === this.known.mtimeMs) return false
    return !this.read(this.offset - this.mark.length, this.offset).equals(this.mark)
  }

  /** Moves to a position without reading up to it; inside the file, to the line that starts after it. */
  skipTo(position: number): void {
    this.offset = position
    if (position === 0) return
    while (this.offset < this.size) {
      const bytes = this.read(this.offset, this.size)
      const lineFeed = bytes.indexOf(LINE_FEED)
      this.offset += lineFeed === -1 ? bytes.length : lineFeed + 1
      if (lineFeed !== -1 || bytes.length === 0) return
    }
  }

  /**
   * The lines that the next chunk completes, which may be none; null when nothing is left to read. They are decoded
   * as they are asked for, all of them before the next read: texts that die young cost the garbage collector little.
   */
  readLines(): Iterable<Line> | null {
    const bytes = this.read(this.offset, this.size)
    if (bytes.length === 0) return null

    const chunkStart = this.offset
    const linesEnd = bytes.lastIndexOf(LINE_FEED) + 1
    const begun = linesEnd > 0 ? this.carried.splice(0) : []
    if (linesEnd < bytes.length) this.carried.push(Buffer.from(bytes.subarray(linesEnd)))
    this.offset += bytes.length
    this.mark = Buffer.concat([this.mark, bytes.subarray(-MARK_BYTES)]).subarray(-MARK_BYTES)
    return linesIn(bytes.subarray(0, linesEnd), chunkStart, begun)
  }

  /** At most a chunk from `start` on, valid until the next read; less where the file ends before. */
  private read(start: number, end: number): Buffer {
    const wanted = Math.min(end - start, CHUNK_BYTES)
    if (wanted <= 0) return NOTHING
    const file = openSync(this.segment.path, 'r')
    try {
      return chunk.subarray(0, readSync(file, chunk, 0, wanted, start))
    } finally {
      closeSync(file)
    }
  }
}

/**
 * The lines of some bytes that stand at `position` of their file, the first of which may have begun before. Each is
 * decoded by itself: a single character beyond ASCII makes a whole text many times slower to decode and to parse.
 */
function* linesIn(bytes: Buffer, position: number, begun: readonly Buffer[]): Generator<Line> {
  let start = begun.reduce((before, piece) => before - piece.length, position)
  let from = 0
  while (from < bytes.length) {
    const lineFeed = bytes.indexOf(LINE_FEED, from)
    const text =
      from === 0 && begun.length > 0
        ? Buffer.concat([...begun, bytes.subarray(0, lineFeed)]).toString()
        : bytes.toString('utf8', from, lineFeed)
    from = lineFeed + 1
    const end = position + from
    yield { text, start, end }
    start = end
  }
}
