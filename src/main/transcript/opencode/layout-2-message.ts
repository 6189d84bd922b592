/*
 * Gives messages of the newer layout the role, time and parts that the rest of the transcript code
 * reads. Content comes from the parts handed in or else from the message's own data, and each
 * piece goes through `v2Part`. A list field that holds no array counts as empty.
 */
import { asRecord, type JsonRecord } from '../../disk/json-record'
import { type OpencodeMessage, textsOf } from './message'

/** Brings a message of layout 2 into the shape of layout 1. A kind that no turn shows becomes an empty one. */
export function adaptOpencodeV2Message(
  id: string,
  type: string,
  data: JsonRecord,
  created: number,
  parts?: readonly JsonRecord[],
): OpencodeMessage {
  // A `created` inside `data.time` wins over the column's value, because it is spread last.
  const time = { created, ...asRecord(data.time) }
  if (type === 'user') {
    const files = recordsIn(data.files).map(file => ({ ...file, type: 'file' }))
    return {
      id,
      data: { role: 'user', time },
      parts: [{ type: 'text', text: data.text }, ...files].map(v2Part),
    }
  }
  if (type === 'assistant') {
    const modelID = asRecord(data.model).id
    return {
      id,
      data: { ...data, role: 'assistant', time, modelID },
      parts: (parts ?? recordsIn(data.content)).map(v2Part),
    }
  }
  if (type === 'compaction' && data.status === 'completed') {
    return {
      id,
      data: { role: 'assistant', time, summary: true },
      parts: [{ type: 'text', text: data.summary }],
    }
  }
  return { id, data: {}, parts: [] }
}

function v2Part(part: JsonRecord): JsonRecord {
  if (part.type === 'file') return { ...part, url: part.uri }
  if (part.type !== 'tool') return part
  const state = asRecord(part.state)
  const content = recordsIn(state.content)
  // File blocks in a tool's answer need their `uri` copied to `url` too, where `inlineImage` looks
  // for it.
  const attachments = content.filter(block => block.type === 'file').map(v2Part)
  return { ...part, tool: part.name, state: { ...state, output: textsOf(content), attachments } }
}

function recordsIn(value: unknown): JsonRecord[] {
  return Array.isArray(value) ? value.map(asRecord) : []
}
