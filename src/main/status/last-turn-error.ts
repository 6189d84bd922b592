import { asRecord, parseRecord, textOf } from '../disk/json-record'
import { parseCodexTranscript } from '../transcript/codex/parser'

/** In characters, with the "…" at the end. */
const ERROR_MAX = 300

/** The API error that Claude Code's last turn ended in, or null. The transcript may begin in the middle of a record. */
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

/** The error that Codex's last turn ended in, or null. The rollout may begin in the middle of a record. */
export function lastCodexError(rollout: string): string | null {
  const last = parseCodexTranscript(rollout, 1)[0]?.parts.at(-1)
  return last?.kind === 'notice' && last.source === 'error' ? errorText(last.text) : null
}

function errorText(content: unknown): string {
  const parts = Array.isArray(content) ? content.map(asRecord).filter(({ type }) => type === 'text') : []
  const text = textOf(content) || parts.map(part => textOf(part['text'])).join(' ')
  const line = Array.from(text.replace(/\s+/g, ' ').trim() || 'API Error')
  return line.length > ERROR_MAX ? `${line.slice(0, ERROR_MAX - 1).join('')}…` : line.join('')
}
