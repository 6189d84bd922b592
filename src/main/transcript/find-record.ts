import { type FileHandle, open } from 'node:fs/promises'
import { type JsonRecord, parseRecord } from '../disk/json-record'

const FIND_CHUNK_BYTES = 4 * 1024 * 1024
/** Longest line that is joined over several chunks. */
const MAX_RECORD_BYTES = 64 * 1024 * 1024

const LINE_FEED = 10

/**
 * Searches files of records backwards, the last file first, and answers what `pick` takes from the newest record
 * that holds the needle. Only lines that hold it are parsed.
 */
export async function findRecord<Found>(
  files: readonly string[],
  needle: string,
  pick: (record: JsonRecord) => Found | null,
  chunkBytes = FIND_CHUNK_BYTES,
): Promise<Found | null> {
  for (const path of files.toReversed()) {
    const file = await open(path).catch(() => null)
    if (!file) continue
    try {
      for await (const lines of chunksFromEnd(file, chunkBytes)) {
        const found = pickLast(lines, needle, pick)
        if (found !== null) return found
      }
    } catch (error) {
      if (error instanceof RecordTooLongError) return null
      throw error
    } finally {
      await file.close()
    }
  }
  return null
}

class RecordTooLongError extends Error {}

/** The file's whole lines, last chunk first. */
async function* chunksFromEnd(file: FileHandle, chunkBytes: number): AsyncGenerator<Buffer> {
  /** The end of a line whose start is in an earlier chunk, in file order. */
  let held: Buffer[] = []
  let heldBytes = 0
  for (let end = (await file.stat()).size; end > 0; ) {
    const start = Math.max(0, end - chunkBytes)
    const bytes = await readFully(file, start, end)
    end = start
    const linesStart = start === 0 ? 0 : bytes.indexOf(LINE_FEED) + 1
    if (start > 0 && linesStart === 0) {
      held.unshift(bytes)
      heldBytes += bytes.length
      if (heldBytes > MAX_RECORD_BYTES) throw new RecordTooLongError()
      continue
    }
    yield Buffer.concat([bytes.subarray(linesStart), ...held])
    held = [bytes.subarray(0, linesStart)]
    heldBytes = linesStart
  }
}

async function readFully(file: FileHandle, start: number, end: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(end - start)
  let length = 0
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length, bytes.length - length, start + length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  return bytes.subarray(0, length)
}

function pickLast<Found>(
  lines: Buffer,
  needle: string,
  pick: (record: JsonRecord) => Found | null,
): Found | null {
  let end = lines.length
  while (end > 0) {
    const at = lines.subarray(0, end).lastIndexOf(needle)
    if (at === -1) return null
    const lineStart = lines.lastIndexOf(LINE_FEED, at) + 1
    const lineEnd = lines.indexOf(LINE_FEED, at)
    const record = parseRecord(lines.toString('utf8', lineStart, lineEnd === -1 ? end : lineEnd))
    const found = record && pick(record)
    if (found !== null) return found
    end = lineStart
  }
  return null
}
