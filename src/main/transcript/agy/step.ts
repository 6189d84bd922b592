import type { ToolPart } from '../../../shared/conversation/turns'
import { beginning } from '../../beginning'
import { asRecord, type JsonRecord, textOf } from '../../disk/json-record'
import { SUMMARY_CHARS } from '../tool-part'

/** One step of the ledger that `agy` keeps of a conversation. */
export interface Step {
  index: number
  type: string
  status: string
  ts: string | null
  content: string
  thinking: string
  calls: StepCall[]
  /** What its call shows of an output, cut at the first look; the content is then let go. */
  shown?: Pick<ToolPart, 'output' | 'output_ref' | 'output_size'>
}

/** A call as the chat shows it: written out once, not at every look at the conversation. */
interface StepCall {
  name: string
  summary: string
  input: string
}

function stepOf(record: JsonRecord): Step | null {
  const { step_index: index, type, created_at: ts, tool_calls: calls } = record
  if (typeof index !== 'number' || !Number.isSafeInteger(index) || index < 0) return null
  if (typeof type !== 'string') return null
  return {
    index,
    type,
    status: textOf(record.status),
    ts: textOf(ts) || null,
    content: textOf(record.content),
    thinking: textOf(record.thinking),
    calls: Array.isArray(calls) ? calls.flatMap(call => callOf(asRecord(call))) : [],
  }
}

function callOf(call: JsonRecord): StepCall[] {
  const { name } = call
  if (typeof name !== 'string') return []
  const args = asRecord(call.args)
  return [{ name, summary: callSummary(name, args), input: JSON.stringify(args, null, 2) }]
}

const SUMMARY_ARGS = ['toolSummary', 'CommandLine', 'Path', 'AbsolutePath', 'TargetFile', 'Query', 'Url']

export function callSummary(name: string, args: JsonRecord): string {
  const told = SUMMARY_ARGS.map(key => textOf(args[key])).find(text => text.trim() !== '')
  return beginning(told ?? name, SUMMARY_CHARS)
}

/** A step that is logged again takes the place of its earlier record, and with it goes all that came after. */
export function addStep(steps: Step[], record: JsonRecord): void {
  const step = stepOf(record)
  if (!step) return
  while (steps.length > 0 && steps[steps.length - 1]!.index >= step.index) steps.pop()
  steps.push(step)
}
