import { open } from 'node:fs/promises'
import { join } from 'node:path'
import type { ContentMatch } from '../../shared/files'

/** Of a longer line, as much is kept as anybody sees of it. */
const MAX_LINE_CHARS = 500
const CHARS_AROUND = 160
/** One found line with its places, as ripgrep writes it. Of a longer one, only the beginning and the end are read. */
const MAX_RECORD_BYTES = 64 * 1024
/** Stands behind the line's text. Within a text, each quotation mark has a backslash before it. */
const TEXT_END = '"},"line_number":'
const PATH = /^\{"type":"match","data":\{"path":\{"text":("(?:[^"\\]|\\.)*")\}/
const PLACE = /"line_number":(\d+),"absolute_offset":(\d+).*?"start":(\d+),"end":(\d+)/s

interface RipgrepMatch {
  type: string
  data: {
    path: { text: string }
    /** Bytes where the line is no UTF-8. */
    lines: { text: string } | { bytes: string }
    line_number: number
    submatches: readonly { start: number; end: number }[]
  }
}

/** Reads what `rg --json` prints. */
export class ContentMatches {
  private readonly found: (ContentMatch | Promise<ContentMatch | null>)[] = []
  private record: Buffer[] = []
  private length = 0
  private long: LongRecord | null = null

  constructor(
    private readonly folder: string,
    private readonly max: number,
    /** Where ripgrep runs, from the folder. */
    private readonly below = '',
  ) {}

  /** Answers whether that is all that is wanted. */
  take(chunk: Buffer): boolean {
    let start = 0
    for (let end = chunk.indexOf(10); end >= 0; end = chunk.indexOf(10, start)) {
      this.add(chunk.subarray(start, end))
      if (this.long) this.readLong(this.long)
      else this.read(Buffer.concat(this.record).toString())
      if (this.found.length >= this.max) return true
      this.record = []
      this.length = 0
      this.long = null
      start = end + 1
    }
    this.add(chunk.subarray(start))
    return false
  }

  async all(): Promise<ContentMatch[]> {
    return (await Promise.all(this.found)).filter(match => match !== null)
  }

  private add(part: Buffer): void {
    this.length += part.length
    if (this.long) this.long.add(part)
    else this.record.push(part)
    if (!this.long && this.length > MAX_RECORD_BYTES) this.long = new LongRecord(Buffer.concat(this.record))
  }

  private read(record: string): void {
    if (!record.startsWith('{"type":"match"')) return
    const { path, lines, line_number: line, submatches } = (JSON.parse(record) as RipgrepMatch).data
    // A name that is no text can't be opened by it either.
    if (path.text === undefined) return
    const bytes = 'text' in lines ? Buffer.from(lines.text) : Buffer.from(lines.bytes, 'base64')
    // Ripgrep counts bytes.
    const charsBefore = (offset: number) => bytes.toString('utf8', 0, offset).length
    const matches = submatches.slice(0, 20).map(({ start, end }) => {
      const first = charsBefore(start)
      return { start: first, end: first + bytes.toString('utf8', start, end).length }
    })
    this.found.push(
      cutLine({
        path: join(this.folder, this.below, path.text),
        relativePath: this.fromFolder(path.text),
        line,
        column: matches[0]?.start ?? 0,
        text: bytes.toString(),
        matches,
      }),
    )
  }

  private readLong({ beginning, end }: LongRecord): void {
    const [, path] = PATH.exec(beginning.toString()) ?? []
    const place = PLACE.exec(end.toString())?.slice(1).map(Number)
    if (!path || !place) return
    const relativePath = this.fromFolder(JSON.parse(path))
    this.found.push(readAround(this.folder, relativePath, place as [number, number, number, number]))
  }

  /** Written as ripgrep does it, with "./" before it. */
  private fromFolder(path: string): string {
    return this.below ? `./${join(this.below, path)}` : path
  }
}

/** Of one that is too long, the beginning and what stands behind its text are kept. */
class LongRecord {
  end: Buffer = Buffer.alloc(0)
  /** The mark may stand across two parts. */
  private last: Buffer = Buffer.alloc(0)

  constructor(readonly beginning: Buffer) {
    this.add(beginning)
  }

  add(part: Buffer): void {
    if (this.end.length > 0) {
      if (this.end.length < MAX_RECORD_BYTES) this.end = Buffer.concat([this.end, part])
      return
    }
    const text = Buffer.concat([this.last, part])
    const at = text.indexOf(TEXT_END)
    if (at >= 0) this.end = text.subarray(at)
    else this.last = text.subarray(-TEXT_END.length)
  }
}

/** What stands around the first match of a long line, from the file itself; null when that has gone since. */
async function readAround(
  folder: string,
  relativePath: string,
  [line, lineOffset, start, end]: [number, number, number, number],
): Promise<ContentMatch | null> {
  const path = join(folder, relativePath)
  const file = await open(path).catch(() => null)
  if (!file) return null
  try {
    const before = Math.min(start, CHARS_AROUND)
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(MAX_LINE_CHARS),
      position: lineOffset + start - before,
    })
    // It may begin and end within a character.
    const textOf = (from: number, to: number) => buffer.toString('utf8', from, to).replaceAll('\ufffd', '')
    const match = { start: textOf(0, before).length, end: 0 }
    match.end = match.start + textOf(before, Math.min(before + end - start, bytesRead)).length
    const [text = ''] = textOf(0, bytesRead).split('\n')
    return { path, relativePath, line, column: start, text, matches: [match] }
  } finally {
    await file.close()
  }
}

/** A long line without what is far from its first match. */
export function cutLine(found: ContentMatch): ContentMatch {
  const { text, matches } = found
  if (text.length <= MAX_LINE_CHARS) return found
  const from = Math.max(0, (matches[0]?.start ?? 0) - CHARS_AROUND)
  const to = from + MAX_LINE_CHARS
  return {
    ...found,
    text: text.slice(from, to),
    matches: matches
      .filter(({ start }) => start < to)
      .map(({ start, end }) => ({ start: start - from, end: Math.min(end, to) - from })),
  }
}
