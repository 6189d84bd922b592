/*
 * Writes the results of tool calls into the tool parts that the assistant's records opened. An
 * ordinary result takes its call out of state.pending, so each call is answered once. A call that
 * was handed over to the host gets its real output later, through state.calls, which still holds
 * it.
 */
import type { JsonRecord } from '../../disk/json-record'
import { trimOutput } from '../tool-part'
import { claudeResultText } from './blocks'
import { claudeImages } from './pictures'
import { assistantTurn, type ClaudeParseState, timeOf } from './state'
import { type HostToolResult, hostResultText, isHostHandoff } from './tamlin'
import { toldWords } from './told-words'

export function takeToolResult(
  state: ClaudeParseState,
  record: JsonRecord,
  result: JsonRecord,
  index: number,
): void {
  const { type, tool_use_id: id, content } = result
  const tool = type === 'tool_result' && typeof id === 'string' ? state.pending.get(id) : undefined
  if (!tool || typeof id !== 'string') return
  // Removed even for a hand-over, which returns next and leaves the tool's state as it is until
  // takeHostResult fills it in.
  state.pending.delete(id)
  if (isHostHandoff(result)) return
  noteEnd(state, record)

  const failed = result.is_error === true
  trimOutput(tool, claudeResultText(content), id)
  if (failed) tool.error = true
  // A denied call counts as stopped if it was already running, and as refused if it never ran.
  if (failed && isDenied(record)) tool[wasRunning(record) ? 'stopped' : 'refused'] = true
  const told = toldWords(tool.name, record, content)
  if (told) tool.told = told
  if (tool.call_id !== undefined) tool.state = failed ? 'error' : 'ok'
  if (tool.skill) tool.skill.status = failed ? 'failed' : 'loaded'
  const images = Array.isArray(content) ? claudeImages(record.uuid, content, index) : []
  if (images.length > 0) tool.images = images
}

/** Only the record itself tells: what a tool answers may say anything. */
const isDenied = (record: JsonRecord) => record.toolDenialKind === 'user-rejected'
const wasRunning = (record: JsonRecord) => record.toolCallEnded === 'stopped_during_run'

/** The last thing that happens in a turn may be that the person refuses a call. */
function noteEnd({ turns }: ClaudeParseState, record: JsonRecord): void {
  const turn = turns.at(-1)
  const ts = timeOf(record)
  if (turn?.role === 'assistant' && ts !== null) turn.end_ts = ts
}

/** A tool that the driving program ran on its host: the call was answered with a hand-over, if at all. */
export function takeHostResult(
  state: ClaudeParseState,
  record: JsonRecord,
  content: readonly unknown[],
  host: HostToolResult,
): void {
  const { name, id, header, end } = host
  let tool = state.calls.get(id)
  // The call itself may not be known, for example after a "/clear"; a bare tool part then carries
  // the output.
  if (!tool) {
    tool = { kind: 'tool', name, summary: name, input: '', output: '', call_id: id }
    assistantTurn(state, timeOf(record)).parts.push(tool)
  }
  // An earlier result for the same id may have left these fields, and they would not fit the new
  // output.
  delete tool.output_ref
  delete tool.output_size
  delete tool.error
  delete tool.images
  trimOutput(tool, hostResultText(content, host), id)
  tool.state = 'ok'
  if (tool.skill) tool.skill.status = 'loaded'
  const images = claudeImages(
    record.uuid,
    content.map((block, index) => (index > header && index < end ? block : undefined)),
  )
  if (images.length > 0) tool.images = images
}
