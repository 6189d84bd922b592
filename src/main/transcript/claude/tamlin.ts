import type { NoticePart, TaskReport, TaskResultPart } from '../../../shared/conversation/turns'
import type { JsonRecord } from '../../disk/json-record'
import { blockText, claudeResultText } from './blocks'
import { isGoalContinuation, tamlinMessages } from './tamlin-reports'

// Claude Code can be driven by Tamlin, which keeps the conversation itself. What it sends as the person's
// message then also holds the replayed conversation, results of tools that it ran on its host, and its notes.

/** The result of a tool that the wrapper ran on its host, inside the content of a user record. */
export interface HostToolResult {
  name: string
  id: string
  /** Index of its header block; the result's blocks follow it. */
  header: number
  /** Index just past them. */
  end: number
}

interface TamlinPrompt {
  /** Whether the record comes from a driving program at all. */
  sdk: boolean
  hosts: readonly HostToolResult[]
  /** The content with every block that isn't the person's replaced by undefined. */
  own: readonly unknown[]
  notices: readonly (NoticePart | TaskResultPart)[]
}

/** Separates the person's own blocks from what a driving program replayed or wrapped. */
export function tamlinPrompt(record: JsonRecord, content: unknown): TamlinPrompt {
  const blocks: readonly unknown[] = Array.isArray(content) ? content : []
  if (!Array.isArray(content) || !isDriven(record)) return { sdk: false, hosts: [], own: blocks, notices: [] }

  const hosts = entryHostToolResults(record, blocks)
  const hosted = hostedBlocks(hosts)
  const replayed = replayEnd(blocks)
  const notices: (NoticePart | TaskResultPart)[] = []
  const own = blocks.map((block, index) => {
    if (index <= replayed || hosted.has(index)) return undefined
    const text = blockText(block)
    if (text === undefined) return block
    if (text === HOST_MESSAGE_BREAK) return { type: 'text', text: '' }
    if (isGoalContinuation(text)) return undefined
    const messages = tamlinMessages(text)
    if (!messages) return block
    for (const message of messages) addMessage(notices, message)
    return undefined
  })
  return { sdk: true, hosts, own, notices }
}

function addMessage(notices: (NoticePart | TaskResultPart)[], message: NoticePart | TaskReport): void {
  if ('kind' in message) {
    notices.push(message)
    return
  }
  const last = notices.at(-1)
  if (last?.kind === 'task_result') last.tasks.push(message)
  else notices.push({ kind: 'task_result', tasks: [message] })
}

function isDriven({ promptSource, entrypoint }: JsonRecord): boolean {
  return promptSource === 'sdk' || (typeof entrypoint === 'string' && entrypoint.startsWith('sdk'))
}

/** Stands between the wrapper's messages inside one record. */
const HOST_MESSAGE_BREAK = '\n\n'
const HOST_RESULT_HEADER = /^Tool result \((.+), id=([A-Za-z0-9_-]{1,128})\):\n$/s

/** The host tool results of a user record that a driving program wrote. */
export function entryHostToolResults(record: JsonRecord, content: unknown): HostToolResult[] {
  return record.type === 'user' && Array.isArray(content) && isDriven(record) ? hostToolResults(content) : []
}

function hostToolResults(content: readonly unknown[]): HostToolResult[] {
  const results: HostToolResult[] = []
  let start = 0
  for (let end = 0; end <= content.length; end++) {
    if (end < content.length && blockText(content[end]) !== HOST_MESSAGE_BREAK) continue
    const [, name, id] = HOST_RESULT_HEADER.exec(blockText(content[start]) ?? '') ?? []
    if (name !== undefined && id !== undefined) results.push({ name, id, header: start, end })
    start = end + 1
  }
  return results
}

/** The blocks that hold host tool results, the breaks around them included. */
function hostedBlocks(results: readonly HostToolResult[]): Set<number> {
  const indices = new Set<number>()
  for (const { header, end } of results) {
    for (let index = header - 1; index <= end; index++) indices.add(index)
  }
  return indices
}

const HOST_HANDOFF =
  /^PreToolUse:\S+ hook error: [\s\S]*\bTamlin (?:executes|runs) this tool on the host and returns its result as the next user message\b/

/** Whether a tool's result only says that the host runs the tool and a later record brings the real one. */
export function isHostHandoff(result: JsonRecord): boolean {
  return result.is_error === true && HOST_HANDOFF.test(claudeResultText(result.content))
}

const HISTORY_OPENER = '<conversation_history>\n'
const HISTORY_CLOSER = '\n</conversation_history>'
const RECOVERED_OPENER = '<recovered_tool_results>\n'
const RECOVERED_CLOSER = '\n</recovered_tool_results>'
const HISTORY_INSTRUCTIONS: ReadonlySet<string | undefined> = new Set([
  'The above is the conversation history so far, provided as context. Respond as the assistant to the user message below only. Never emit "USER:" or "ASSISTANT:" labels or continue the transcript.',
  'The above is the conversation history so far, provided as context. There is no new user message: the last entries are results of tool calls you made in your current turn, not anything the user sent. Continue that turn as the assistant. Never emit "USER:" or "ASSISTANT:" labels or continue the transcript.',
])

/** Index of the instruction that ends a replayed conversation, or -1 when none is replayed. */
function replayEnd(content: readonly unknown[]): number {
  const texts = content.map(blockText)
  const instructs = (index: number) => HISTORY_INSTRUCTIONS.has(texts[index]?.trim())
  if (instructs(0)) return 0
  if (texts[0] !== HISTORY_OPENER) return -1
  return texts.findIndex((_, index) => {
    if (index < 2 || !instructs(index)) return false
    if (texts[index - 1] === HISTORY_CLOSER) return true
    if (texts[index - 1] !== RECOVERED_CLOSER) return false
    const recovered = texts.lastIndexOf(RECOVERED_OPENER, index - 1)
    return recovered >= 1 && texts[recovered - 1] === HISTORY_CLOSER
  })
}

/** What a host tool answered, as one text. */
export function hostResultText(content: readonly unknown[], { header, end }: HostToolResult): string {
  return claudeResultText(content.slice(header + 1, end))
}
