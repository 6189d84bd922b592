import type { FileHandle } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'

interface Part {
  /** Sent before the file. */
  before?: Buffer
  start?: number
  end: number
}

/**
 * Sends a part of a file, whose headers were written, and closes it. `hold` is given the function that ends it early. Whoever
 * gets less than was announced sees a broken download, never a short file.
 */
export async function streamFile(
  handle: FileHandle,
  { before, start = 0, end }: Part,
  response: ServerResponse,
  hold: (stop: () => void) => () => void,
): Promise<void> {
  const release = hold(() => response.destroy())
  try {
    if (before) response.write(before)
    if (start >= end || response.req.method === 'HEAD') {
      response.end()
      return
    }
    const bytes = handle.createReadStream({ start, end: end - 1, autoClose: false })
    await pipeline(bytes, response, { end: false })
    if (bytes.bytesRead === end - start) response.end()
    else response.destroy()
  } catch {
    // The phone has gone, or the file can't be read any more.
    response.destroy()
  } finally {
    release()
    await handle.close()
  }
}
