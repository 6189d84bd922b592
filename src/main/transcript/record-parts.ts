import { asRecord, type JsonRecord } from '../disk/json-record'
import { agyResultText } from './agy/turns'
import { claudeResultText, messageContent } from './claude/blocks'
import { CLAUDE_IMAGE_REF, inlineImageType } from './claude/pictures'
import { entryHostToolResults, hostResultText, isHostHandoff } from './claude/tamlin'

/** How a part that a turn only refers to is found in the agent's files. */
export interface RecordPart {
  /** Stands in the raw line of every record that can hold the part. */
  needle: string
  /** The part, when this is its record. */
  pick(record: JsonRecord): string | null
}

/** A picture in Claude Code's transcript, as a data URL. */
export function claudePicture(ref: string): RecordPart | null {
  if (!CLAUDE_IMAGE_REF.test(ref)) return null
  const [uuid, block, part] = ref.split(':')
  const dataUrl = (record: JsonRecord) => {
    const outer = itemOf(messageContent(record), block!)
    const { source } = part === undefined ? outer : itemOf(outer.content, part)
    const { media_type, data } = asRecord(source)
    const type = inlineImageType(media_type, data)
    return type && `data:${type};base64,${data}`
  }
  return { needle: `"${uuid}"`, pick: record => (record.uuid === uuid ? dataUrl(record) : null) }
}

function itemOf(list: unknown, index: string): JsonRecord {
  return Array.isArray(list) ? asRecord(list[Number(index)]) : {}
}

const TOOL_OUTPUT_REF = /^[A-Za-z0-9_.:-]{1,200}$/

export function claudeOutputPart(id: string): RecordPart | null {
  if (!TOOL_OUTPUT_REF.test(id)) return null
  // The header of a host's result holds the id without quotes around it.
  return { needle: id, pick: record => claudeOutput(record, id) }
}

export function codexOutputPart(id: string): RecordPart | null {
  if (!TOOL_OUTPUT_REF.test(id)) return null
  return { needle: `"${id}"`, pick: record => codexOutput(record, id) }
}

export function agyOutputPart(ref: string): RecordPart | null {
  const index = /^agy-step:(\d{1,9})$/.exec(ref)?.[1]
  if (index === undefined) return null
  return { needle: `"step_index":${index},`, pick: record => agyOutput(record, Number(index)) }
}

/**
 * A tool that ran on a driving program's host has two results: one that only says so, and the real one in a
 * later record.
 */
function claudeOutput(record: JsonRecord, id: string): string | null {
  const content = messageContent(record)
  if (!Array.isArray(content)) return null
  const host = entryHostToolResults(record, content).find(result => result.id === id)
  if (host) return hostResultText(content, host)
  const result = content.map(asRecord).find(block => block.tool_use_id === id)
  return result && !isHostHandoff(result) ? resultText(result.content) : null
}

function codexOutput(record: JsonRecord, id: string): string | null {
  const { call_id, type, output } = asRecord(record.payload)
  if (call_id !== id || typeof type !== 'string' || !type.endsWith('_output')) return null
  return resultText(asRecord(output).content ?? output)
}

function agyOutput(record: JsonRecord, index: number): string | null {
  const { step_index, type, content } = record
  if (step_index !== index || type !== 'GENERIC' || typeof content !== 'string') return null
  return agyResultText(content)
}

function resultText(content: unknown): string | null {
  return typeof content === 'string' || Array.isArray(content) ? claudeResultText(content) : null
}
