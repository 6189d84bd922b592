import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'

/** The longest line that is read, in characters. */
export const MAX_LINE = 1024 * 1024
/** After a piece of this length there is more to read. */
const LONG_PIECE = 16_000
const WORK_MS = 2
const REST_MS = 4

/**
 * Hands on the lines of an output until it ends. However much comes, everything else in this process goes on in between, and
 * whoever prints it has to wait. `leave` gets what has no end: the last line, or one that is too long.
 */
export async function readLines(
  output: Readable,
  take: (line: string) => void,
  leave: (unfinished: string) => void,
): Promise<void> {
  output.setEncoding('utf8')
  let unfinished = ''
  try {
    for await (const text of output as AsyncIterable<string>) {
      if (text.length >= LONG_PIECE) await wait(REST_MS)
      let begun = performance.now()
      const lines = text.split('\n')
      // What comes before a line's end isn't looked at yet: there may be a thousand pieces of it.
      lines[0] = unfinished + lines[0]
      unfinished = lines.pop()!
      if (unfinished.length > MAX_LINE) {
        leave(unfinished)
        unfinished = ''
      }
      for (const line of lines) {
        if (line.trim()) take(line.endsWith('\r') ? line.slice(0, -1) : line)
        if (performance.now() - begun < WORK_MS) continue
        await wait(REST_MS)
        begun = performance.now()
      }
    }
  } catch {
    // It was closed from here: nobody waits for what a program's own children may still print.
  }
  if (unfinished) leave(unfinished)
}
