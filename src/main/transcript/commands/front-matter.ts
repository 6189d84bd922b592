import { constants } from 'node:fs'
import { open, stat } from 'node:fs/promises'
import { inTime } from '../../disk/in-time'

/** What is read from the start of a skill or command file. */
const MAX_HEAD_BYTES = 16 * 1024

/** The key of the body's first line; no field can be named so. */
export const BODY_LINE = '\0body'

/** The fields at the head of a skill or command file, and under `BODY_LINE` the first line of its text. */
export type FrontMatter = ReadonlyMap<string, string>

const FIELD = /^([A-Za-z][\w-]*):(.*)$/
/** A quote, or the mark that says that the value stands on the next lines. */
const OPENING = /^(?:["']|[>|](?:[+-]$)?)\s*/

/** Null when there is no such file, or none that can be read in time. */
export async function frontmatter(path: string): Promise<FrontMatter | null> {
  const head = await inTime(path, () => readHead(path).catch(() => null))
  return head === null ? null : frontmatterFields(head)
}

async function readHead(path: string): Promise<string | null> {
  if (!(await stat(path)).isFile()) return null
  // Should something else have taken its place, such as a named pipe, nobody waits for that.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOCTTY)
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(MAX_HEAD_BYTES), position: 0 })
    // The end may cut a character in two: with `stream` its first half is left out.
    return new TextDecoder().decode(buffer.subarray(0, bytesRead), { stream: true })
  } finally {
    await file.close()
  }
}

export function frontmatterFields(text: string): FrontMatter {
  const fields = new Map<string, string>()
  const lines = text.split(/\r?\n/)
  const end = lines[0] === '---' ? lines.findIndex((line, index) => index > 0 && line.startsWith('---')) : -1

  let last: string | undefined
  for (const line of lines.slice(1, Math.max(1, end))) {
    const field = FIELD.exec(line)
    if (field) {
      last = field[1]!
      fields.set(last, fieldValue(field[2]!))
    } else if (last !== undefined && /^\s+\S/.test(line)) {
      fields.set(last, `${fields.get(last)} ${line.trim()}`.trim())
    }
  }

  const body = lines.slice(end + 1).find(line => line.trim() !== '')
  if (body !== undefined) fields.set(BODY_LINE, body.trim())
  return fields
}

function fieldValue(text: string): string {
  return text.trim().replace(OPENING, '').replace(/["']$/, '').trim()
}

export function isOff(value: string | undefined): boolean {
  return value !== undefined && ['false', 'no', 'off', '0'].includes(value.trim().toLowerCase())
}

/** Whether a person may call the skill or command; some are for the agent alone. */
export function isUserInvocable(fields: FrontMatter): boolean {
  return !isOff(fields.get('user-invocable'))
}

export function descriptionOf(fields: FrontMatter): string {
  return fields.get('description') || fields.get(BODY_LINE) || ''
}
