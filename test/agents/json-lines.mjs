import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'

/**
 * Adds a record to a file of JSON lines.
 * @param {string} path
 * @param {object} record
 */
export function appendRecord(path, record) {
  mkdirSync(dirname(path), { recursive: true })
  appendFileSync(path, `${JSON.stringify(record)}\n`)
}

/**
 * Adds the first half of a record, as a program does that is interrupted while it writes. Answers what adds the rest.
 * @param {string} path
 * @param {object} record
 */
export function appendHalf(path, record) {
  const line = Buffer.from(`${JSON.stringify(record)}\n`)
  const middle = Math.floor(line.length / 2)
  appendFileSync(path, line.subarray(0, middle))
  return () => appendFileSync(path, line.subarray(middle))
}
