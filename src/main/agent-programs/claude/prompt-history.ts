import { join } from 'node:path'
import { parseRecord } from '../../disk/json-record'
import { readBytes, withRegularFile } from '../../disk/regular-file'

const TAIL_BYTES = 64 * 1024
const BEGINS_ANOTHER = /^\/(?:clear|reset|new)\s*$/

/** Whether the person's last prompt in a conversation was to begin another one. Claude Code notes all prompts in one file. */
export function wasLeft(configDir: string, conversationId: string): boolean {
  const tail = withRegularFile(join(configDir, 'history.jsonl'), (file, { size }) =>
    readBytes(file, Math.max(0, size - TAIL_BYTES), size).toString(),
  )
  const last = tail?.split('\n').findLast(line => line.includes(conversationId))
  const display = parseRecord(last ?? '')?.display
  return typeof display === 'string' && BEGINS_ANOTHER.test(display)
}
