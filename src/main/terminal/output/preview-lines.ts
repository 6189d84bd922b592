/** Preview lines kept for each terminal. */
const PREVIEW_BUFFER_LINES = 10
/** A new line is compared with this many before it. */
const COMPARED_LINES = 5
const SHORTEST_LINE = 4
/** A program that never ends its line, such as a spinner, must not grow it for ever. */
const LONGEST_LINE = 1000

/** Output waits unread until somebody asks or this much has piled up, in characters. */
const UNREAD_LENGTH = 16 * 1024
/** Of a flood, only a part is read each time. */
const READ_INTERVAL_MS = 500

const CONTROL_SEQUENCES =
  /\x1b\[[\d;?]*[A-Za-z]|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b[PX^_][^\n\x1b]*\x1b\\|\x1b\(B|\x1b[=>]|\x1b[\s\S]|\r|\x07/g

// Looks back so that a long run is tried once, not from each of its characters.
const TRAILING_RULE = /(?<![─━—_=])[─━—_=]+\s*$/

/** Lines that tell nobody what a terminal is doing: frames, prompts, progress bars and the agents' banners. */
const NOISE = [
  /^[_\-=─━·.•—]+$/,
  /[─━_\-=]{5,}/,
  /^[\s│┃|├┤└┘┌┐╭╮╯╰▮█▯░▒▓]+$/,
  /^\?\d+[lh]$/,
  /^[>$%#›»❯➜→]\s*$/,
  /bypass\s*permissions/i,
  /shift\+tab\s*(?:to\s+)?cycle/i,
  /MCP\s*server/i,
  /\/mcp\s+(?:for\s+)?info/i,
  /\/chrome\s+(?:for\s+)?info/i,
  /enabled\s*·\s*\//i,
  /for\s+info\s*$/i,
  /Claude\s*Code\s*v[\d.]+/i,
  /Opus\s*[\d.]+\s*·/i,
  /Sonnet\s*[\d.]+\s*·/i,
  /Claude\s*(?:Max|Pro|Free)/i,
  /^\*[▮█▯░▒▓\s]+\*/,
  /^cycle\)?$/i,
  /^\d+\s*$/,
]

/** The last telling lines of a terminal's output. */
export class PreviewLines {
  private lines: string[] = []
  /** The line that is still being written. */
  private openLine = ''
  private unread: string[] = []
  private unreadLength = 0
  private readAt = 0

  add(chunk: string): void {
    this.unread.push(chunk)
    this.unreadLength += chunk.length
    if (this.unreadLength > UNREAD_LENGTH && Date.now() - this.readAt >= READ_INTERVAL_MS) this.read()
    while (this.unreadLength > UNREAD_LENGTH && this.unread.length > 1)
      this.unreadLength -= this.unread.shift()!.length
  }

  last(count: number): string[] {
    this.read()
    return count > 0 ? withLine(this.lines, this.openLine).slice(-count) : []
  }

  private read(): void {
    const text = this.unread.join('').replace(CONTROL_SEQUENCES, '')
    const lines = (this.openLine + text).split('\n')
    this.openLine = lines.pop()!.slice(-LONGEST_LINE)
    this.lines = lines.reduce(withLine, this.lines)
    this.unread = []
    this.unreadLength = 0
    this.readAt = Date.now()
  }
}

/** The lines with one more, if it tells something new. */
function withLine(lines: string[], text: string): string[] {
  if (isNoise(text.trim())) return lines
  const line = text.replace(TRAILING_RULE, '').trim().slice(-LONGEST_LINE)
  const isKnown = lines.slice(-COMPARED_LINES).some(kept => kept.includes(line) || line.includes(kept))
  return line.length < SHORTEST_LINE || isKnown ? lines : [...lines, line].slice(-PREVIEW_BUFFER_LINES)
}

function isNoise(line: string): boolean {
  return line.length < SHORTEST_LINE || NOISE.some(pattern => pattern.test(line))
}
