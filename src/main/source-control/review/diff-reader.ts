import { StringDecoder } from 'node:string_decoder'
import type { DiffHunk, DiffLine, FileDiff } from '../../../shared/source-control/review'

export const MAX_LINES_PER_FILE = 4000
/** A file may be one line. More than this of a line, and of all lines together, nobody reads here. */
const MAX_LINE_LENGTH = 20_000
const MAX_TEXT_LENGTH = 2_000_000

const HUNK = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/
/** How git begins the next file. */
const FILE = 'diff --git '
const TYPES: Readonly<Record<string, DiffLine['type'] | undefined>> = {
  '+': 'add',
  '-': 'del',
  ' ': 'context',
}

/** Reads one file's changes while git still prints them, and says when it has enough. */
export class DiffReader {
  binary = false
  truncated = false
  readonly hunks: DiffHunk[] = []
  private file = ''
  private hunk: DiffHunk | undefined
  private oldNumber = 0
  private newNumber = 0
  private lines = 0
  private length = 0
  /** The last ones of a file that doesn't end with a line end. */
  private readonly unended = new Set<DiffLine | undefined>()
  private readonly decoder = new StringDecoder('utf8')
  private rest = ''
  private isDone = false

  readonly take = (piece: Buffer): 'enough' | 'more' => {
    const lines = this.decoder.write(piece).split('\n')
    lines[0] = this.rest + lines[0]
    this.rest = lines.pop()!
    for (const line of lines) if (!this.isDone) this.readLine(line)
    // The beginning of a line without an end is all that will be kept of it.
    if (this.rest.length > MAX_LINE_LENGTH + 1) this.rest = this.rest.slice(0, MAX_LINE_LENGTH + 2)
    return this.isDone ? 'enough' : 'more'
  }

  /** After git's last piece. */
  end(): Pick<FileDiff, 'hunks' | 'binary' | 'truncated'> {
    if (!this.isDone) this.readLine(this.rest)
    for (const hunk of this.hunks) this.readLineEnds(hunk)
    const { hunks, binary, truncated } = this
    return { hunks, binary, truncated }
  }

  private readLine(line: string): void {
    const start = HUNK.exec(line)
    if (start) {
      this.hunk = { header: line, lines: [] }
      this.hunks.push(this.hunk)
      this.oldNumber = Number(start[1])
      this.newNumber = Number(start[2])
    } else if (!this.hunk) {
      // Git's own words about the file.
      if (line.startsWith(FILE)) this.file = line
      if (line.startsWith('Binary files ') && line.endsWith(' differ')) this.binary = true
    } else if (!line.startsWith(FILE)) this.addLine(this.hunk, line)
    // A file that became a link, or was one, is first deleted and then added.
    else if (line === this.file) this.hunk = undefined
    else this.isDone = true
  }

  /** Where all lines end as on Windows, nobody needs to be shown that. */
  private readLineEnds({ lines }: DiffHunk): void {
    const ended = lines.filter(line => !this.unended.has(line))
    if (!ended.every(({ content }) => content.endsWith('\r') || content.length === MAX_LINE_LENGTH)) return
    for (const line of ended) line.content = line.content.replace(/\r$/, '')
  }

  private addLine(hunk: DiffHunk, line: string): void {
    if (line.startsWith('\\')) this.unended.add(hunk.lines.at(-1))
    const type = TYPES[line[0] ?? '']
    if (!type) return
    if (this.lines === MAX_LINES_PER_FILE || this.length > MAX_TEXT_LENGTH) {
      this.truncated = true
      this.isDone = true
      return
    }
    if (line.length > MAX_LINE_LENGTH + 1) this.truncated = true
    const content = line.slice(1, MAX_LINE_LENGTH + 1)
    this.lines++
    this.length += content.length
    hunk.lines.push({
      type,
      oldNumber: type === 'add' ? null : this.oldNumber++,
      newNumber: type === 'del' ? null : this.newNumber++,
      content,
    })
  }
}
