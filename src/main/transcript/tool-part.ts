import type { ToolPart } from '../../shared/conversation/turns'
import { stripTerminalControls } from '../../shared/text/terminal-controls'
import { beginning } from '../beginning'
import { asRecord, type JsonRecord } from '../disk/json-record'

/** UTF-16 code units of a tool's output that a turn holds; the rest is fetched when someone asks for it. */
const TOOL_OUTPUT_CHARS = 4_000

/** Tools whose answer the chat shows as a card of its own, for which a cut answer is useless. */
const WHOLE_OUTPUT_TOOLS: readonly string[] = ['create_goal', 'update_goal', 'get_goal']
const WHOLE_OUTPUT_CHARS = 16_000

export const SUMMARY_CHARS = 120

/**
 * Puts an output into its call's part, without its colours and cut to what a turn holds. A part that is filled a second time must
 * lose its `output_ref` and `output_size` first.
 */
export function trimOutput(tool: ToolPart, printed: string, ref: string): void {
  const output = stripTerminalControls(printed)
  const limit = WHOLE_OUTPUT_TOOLS.includes(tool.name) ? WHOLE_OUTPUT_CHARS : TOOL_OUTPUT_CHARS
  if (output.length <= limit) {
    tool.output = output
    return
  }
  tool.output = `${beginning(output, limit)}\n… trimmed`
  tool.output_ref = ref
  tool.output_size = output.length
}

const SUMMARY_FIELDS = [
  'command',
  'file_path',
  'notebook_path',
  'path',
  'pattern',
  'description',
  'url',
] as const

/** One line that says what a call does, from the tool's name and its arguments. */
export function toolSummary(name: string, input: JsonRecord): string {
  if (name === 'task') {
    const items = Array.isArray(input.tasks) ? input.tasks : [input]
    const titles = items
      .map(asRecord)
      .map(item => described(item.task_summary) ?? described(item.description))
      .filter(title => title !== undefined)
    if (titles.length > 0) return beginning(titles.join(' · '), SUMMARY_CHARS)
  }
  const description = ownDescription(input)
  if (description !== undefined) return beginning(description, SUMMARY_CHARS)

  const field = SUMMARY_FIELDS.find(key => input[key] !== undefined && input[key] !== null)
  const value = field && input[field]
  return typeof value === 'string' ? beginning(value, SUMMARY_CHARS) : name
}

/** What the agent itself says about a call that runs code, a command or a prompt. */
function ownDescription(input: JsonRecord): string | undefined {
  if (typeof input.code === 'string') return described(input.summary)
  if (typeof input.command === 'string' || typeof input.prompt === 'string') {
    return described(input.description)
  }
  return undefined
}

function described(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  return value.trim() || undefined
}
