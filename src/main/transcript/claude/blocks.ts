import { asRecord, isRecord, type JsonRecord, textOf } from '../../disk/json-record'

/** The text of a text block; undefined for every other block. */
export function blockText(block: unknown): string | undefined {
  const { type, text } = asRecord(block)
  return type === 'text' && typeof text === 'string' ? text : undefined
}

const REFUSED_CALL = /^<tool_use_error>(.*)<\/tool_use_error>$/s

/** The text of a tool's result, which is either text or a list of blocks. */
export function claudeResultText(output: unknown): string {
  if (typeof output === 'string') return output.replace(REFUSED_CALL, '$1')
  if (!Array.isArray(output)) return ''
  return output.map(item => textOf(asRecord(item).text)).join('')
}

/** What a record says: text, or a list of blocks. */
export function messageContent(record: JsonRecord): unknown {
  return isRecord(record.message) ? record.message.content : undefined
}
