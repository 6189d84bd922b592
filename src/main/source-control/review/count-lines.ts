import { constants } from 'node:fs'
import { open } from 'node:fs/promises'

/** Small enough to be counted between two turns of the terminals. */
const PIECE_BYTES = 256 * 1024
const LINE_FEED = 10

/** Follows no link, and waits for no pipe. */
const READ = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK | constants.O_NOCTTY

/**
 * Counts the lines of a regular file piece by piece. A link is one line to git, which says where it leads. Anything else has none,
 * and so has what can't be read.
 */
export async function countLines(path: string): Promise<{ lines: number; isBinary: boolean }> {
  const nothing = { lines: 0, isBinary: false }
  const file = await open(path, READ).catch((error: NodeJS.ErrnoException) => error.code)
  if (typeof file !== 'object') return file === 'ELOOP' ? { lines: 1, isBinary: false } : nothing
  try {
    const status = await file.stat()
    if (!status.isFile()) return nothing
    const buffer = Buffer.allocUnsafe(Math.min(PIECE_BYTES, status.size + 1))
    let lines = 0
    let last = LINE_FEED
    for (;;) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length)
      if (bytesRead === 0) break
      const piece = buffer.subarray(0, bytesRead)
      if (piece.includes(0)) return { lines: 0, isBinary: true }
      for (const byte of piece) if (byte === LINE_FEED) lines++
      last = piece.at(-1)!
    }
    // The last line may lack its break.
    return { lines: last === LINE_FEED ? lines : lines + 1, isBinary: false }
  } catch {
    return nothing
  } finally {
    await file.close()
  }
}
