import { asRecord, parseRecord, textOf } from '../disk/json-record'
import { readBytes, withRegularFile } from '../disk/regular-file'

const TAIL_BYTES = 256 * 1024
/** Scheduled prompts begin a transcript with each run. */
const TAILS_MAX = 2000
/** In characters, with the "…" at the end. */
const ERROR_MAX = 300

interface Tail {
  size: number
  modified: number
  error: string | null
}

/** The API errors at the ends of Claude Code's transcripts. A file is read again only when it has changed. */
export class ApiErrorTails {
  private readonly tails = new Map<string, Tail>()

  /** The API error that the last turn ended in, or null. */
  read(path: string): string | null {
    const tail = withRegularFile(path, (file, { size, mtimeMs: modified }) => {
      const known = this.tails.get(path)
      if (known?.size === size && known.modified === modified) return known
      const text = readBytes(file, Math.max(0, size - TAIL_BYTES), size).toString()
      return { size, modified, error: lastTurnError(text) }
    })
    if (!this.tails.has(path) && this.tails.size >= TAILS_MAX) this.tails.clear()
    if (tail) this.tails.set(path, tail)
    else this.tails.delete(path)
    return tail?.error ?? null
  }
}

/** The text may begin in the middle of a record. */
export function lastTurnError(transcript: string): string | null {
  for (const line of transcript.split('\n').reverse()) {
    const record = line.trimStart().startsWith('{') ? parseRecord(line) : null
    if (!record || record['isSidechain'] === true) continue
    if (record['type'] === 'user') return null
    if (record['type'] !== 'assistant') continue
    return record['isApiErrorMessage'] === true ? errorText(asRecord(record['message'])['content']) : null
  }
  return null
}

function errorText(content: unknown): string {
  const parts = Array.isArray(content) ? content.map(asRecord).filter(({ type }) => type === 'text') : []
  const text = textOf(content) || parts.map(part => textOf(part['text'])).join(' ')
  const line = Array.from(text.replace(/\s+/g, ' ').trim() || 'API Error')
  return line.length > ERROR_MAX ? `${line.slice(0, ERROR_MAX - 1).join('')}…` : line.join('')
}
