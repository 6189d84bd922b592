import { closeSync, constants, fstatSync, readSync, type Stats } from 'node:fs'
import { openSync, statSync } from './answering'
import { type JsonRecord, parseRecord } from './json-record'

/**
 * Opens a file for one reading and closes it again; null when there is no regular file or it can't be read.
 * A named pipe or a device under the name of one of the agents' files is never waited on.
 */
export function withRegularFile<Read>(
  path: string,
  read: (file: number, status: Stats) => Read,
): Read | null {
  let file: number | undefined
  try {
    if (!statSync(path).isFile()) return null
    file = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOCTTY)
    // Another file may have taken the path meanwhile.
    const status = fstatSync(file)
    return status.isFile() ? read(file, status) : null
  } catch {
    return null
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** The bytes from one position up to another, fewer where the file ends before. */
export function readBytes(file: number, start: number, end: number): Buffer {
  const bytes = Buffer.allocUnsafe(Math.max(0, end - start))
  let length = 0
  while (length < bytes.length) {
    const count = readSync(file, bytes, length, bytes.length - length, start + length)
    if (count === 0) break
    length += count
  }
  return bytes.subarray(0, length)
}

/** The JSON object that a file holds, or null; a file longer than the limit is not read. */
export function readRecordFile(path: string, maxBytes: number): JsonRecord | null {
  const text = withRegularFile(path, (file, status) =>
    status.size > maxBytes ? null : readBytes(file, 0, status.size).toString(),
  )
  return text === null ? null : parseRecord(text)
}
