import type { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'

/** The longest line that is read, in characters. */
export const MAX_LINE = 1024 * 1024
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
  let worked = 0
  try {
    for await (const text of output as AsyncIterable<string>) {
      let begun = performance.now()
      const lines = (unfinished + text).split('\n')
      unfinished = lines.pop()!
      if (unfinished.length > MAX_LINE) {
        leave(unfinished)
        unfinished = ''
      }
      for (const line of lines) {
        if (line.trim()) take(line.replace(/\r$/, ''))
        if (worked + performance.now() - begun < WORK_MS) continue
        await wait(REST_MS)
        worked = 0
        begun = performance.now()
      }
      worked += performance.now() - begun
    }
  } catch {
    // It was closed from here: nobody waits for what a program's own children may still print.
  }
  if (unfinished) leave(unfinished)
}
