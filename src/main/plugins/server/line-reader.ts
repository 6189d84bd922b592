import { StringDecoder } from 'node:string_decoder'
import { setTimeout as wait } from 'node:timers/promises'

/** The longest line that is read, in characters. */
export const MAX_LINE = 1024 * 1024
/** After a piece of this length there is more to read. */
const LONG_PIECE = 32 * 1024
const WORK_MS = 2
const REST_MS = 4

/**
 * Finds the lines in what a program prints. However much comes, everything else in this process goes on in between, and whoever
 * prints it has to wait.
 */
export class LineReader {
  private readonly decoder = new StringDecoder('utf8')
  private unfinished = ''

  constructor(
    private readonly take: (line: string) => void,
    /** Gets what has no end: the last line, and one that is too long. */
    private readonly leave: (unfinished: string) => void,
  ) {}

  /** The next piece may come once the promise is kept. */
  readonly hear = async (piece: Buffer): Promise<void> => {
    let begun = performance.now()
    const lines = this.decoder.write(piece).split('\n')
    // What comes before a line's end isn't looked at yet: there may be a thousand pieces of it.
    lines[0] = this.unfinished + lines[0]
    this.unfinished = lines.pop()!
    if (this.unfinished.length > MAX_LINE) this.end()
    for (const line of lines) {
      if (line.trim()) this.take(line.endsWith('\r') ? line.slice(0, -1) : line)
      if (performance.now() - begun < WORK_MS) continue
      await wait(REST_MS)
      begun = performance.now()
    }
    if (piece.length >= LONG_PIECE) await wait(REST_MS)
  }

  end(): void {
    if (this.unfinished) this.leave(this.unfinished)
    this.unfinished = ''
  }
}
