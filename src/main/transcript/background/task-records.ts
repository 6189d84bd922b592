import { beginning } from '../../beginning'
import { asRecord, type JsonRecord, parseRecord, textOf } from '../../disk/json-record'
import { blockText, claudeResultText, messageContent } from '../claude/blocks'
import { taskNotification } from '../claude/task-notification'
import { RecentMap } from './recent-map'

interface TaskEnd {
  /** Milliseconds since the epoch. */
  at: number
  status: 'completed' | 'failed' | 'cancelled'
}

interface Launch {
  at: number
  title: string
}

const MAX_NAMES = 5_000
const MAX_OPEN_CALLS = 512
const TITLE_CHARS = 120
const MAX_WORDS_CHARS = 300
const TASK_ID = /^[A-Za-z0-9_-]+$/

const NOTIFICATION = '<task-notification>'
const TELLING = [
  NOTIFICATION,
  '"backgroundTaskId"',
  '"task_id"',
  '"shell_id"',
  '"tool_result"',
  '"name":"Bash"',
  '"name":"Agent"',
  '"name":"Task"',
  '"name":"TaskStop"',
]

/** What a Claude Code transcript tells of background shells and subagents, line by line. */
export class TaskRecords {
  /** Shells by their task id. */
  readonly launches = new RecentMap<Launch>(MAX_NAMES)
  /** Ends of shells by their task id. */
  readonly shellEnds = new RecentMap<TaskEnd>(MAX_NAMES)
  /** Ends of subagents by the id of the call that started them. */
  private readonly callEnds = new RecentMap<TaskEnd>(MAX_NAMES)
  /** Ends of subagents, as the agent was notified of them, by the subagent's id. */
  private readonly notedEnds = new RecentMap<TaskEnd>(MAX_NAMES)
  /** Tasks of either kind that the agent stopped. */
  private readonly stops = new RecentMap<TaskEnd>(MAX_NAMES)
  /** Titles of shell calls whose result is still to come. */
  private readonly shellCalls = new RecentMap<string>(MAX_OPEN_CALLS)
  private readonly agentCalls = new Set<string>()
  /** The tasks that calls asked to stop, by the call's id. */
  private readonly stopCalls = new RecentMap<string>(MAX_NAMES)

  /** How a subagent ended, as far as the transcript tells. */
  agentEnd(id: string, callId: string | undefined): TaskEnd | undefined {
    const ends = [this.notedEnds.get(id), this.callEnds.get(callId ?? ''), this.stops.get(id)]
    return ends.filter(end => end !== undefined).reduce<TaskEnd | undefined>(laterEnd, undefined)
  }

  scan(line: string): void {
    // Most lines tell nothing and are not worth parsing.
    if (!TELLING.some(text => line.includes(text))) return
    const record = parseRecord(line)
    const at = Date.parse(textOf(record?.timestamp))
    if (!record || record.isSidechain === true || Number.isNaN(at)) return
    if (line.includes(NOTIFICATION)) this.takeNotifications(record, at)
    this.takeBlocks(record, at)
    if (this.agentCalls.size > MAX_NAMES) this.agentCalls.clear()
  }

  private takeNotifications(record: JsonRecord, at: number): void {
    for (const text of notificationTexts(record)) {
      const notification = taskNotification(text)
      if (!notification) continue
      const { agent, taskId, status } = notification
      recordEnd(agent ? this.notedEnds : this.shellEnds, taskId, { at, status })
    }
  }

  private takeBlocks(record: JsonRecord, at: number): void {
    const content = messageContent(record)
    const blocks = Array.isArray(content) ? content.map(asRecord) : []
    const results = blocks.filter(block => block.type === 'tool_result')
    const outcome = results.some(block => block.is_error === true) ? {} : asRecord(record.toolUseResult)

    for (const block of blocks) {
      if (block.type === 'tool_use') this.takeCall(block)
      else if (block.type === 'tool_result') this.takeResult(block, outcome, at)
    }

    const shell = textOf(outcome.backgroundTaskId)
    if (TASK_ID.test(shell)) {
      const call = textOf(results[0]?.tool_use_id)
      this.launches.set(shell, { at, title: this.shellCalls.get(call) ?? 'Background command' })
      this.shellCalls.delete(call)
    }
    if (typeof outcome.task_type === 'string') {
      const stopped = taskNamed(outcome)
      if (stopped !== undefined) recordEnd(this.shellEnds, stopped, { at, status: 'cancelled' })
    }
  }

  private takeCall({ id, name, input }: JsonRecord): void {
    if (typeof id !== 'string') return
    const args = asRecord(input)
    if (name === 'Bash') {
      const title = wordsOf(args.description) ?? wordsOf(args.command)
      if (title !== undefined) this.shellCalls.set(id, beginning(title, TITLE_CHARS))
    } else if (name === 'Agent' || name === 'Task') {
      this.agentCalls.add(id)
    } else if (name === 'TaskStop') {
      const task = taskNamed(args)
      if (task !== undefined) this.stopCalls.set(id, task)
    }
  }

  private takeResult(block: JsonRecord, outcome: JsonRecord, at: number): void {
    const call = textOf(block.tool_use_id)
    const failed = block.is_error === true
    if (this.agentCalls.has(call) && !isLaunchNotice(block, outcome)) {
      recordEnd(this.callEnds, call, { at, status: failed ? 'failed' : 'completed' })
    }
    const asked = this.stopCalls.get(call)
    if (asked === undefined) return
    this.stopCalls.delete(call)
    if (failed) return
    // The agent may have named the task in a short form; the result tells its id.
    for (const id of [asked, wordsOf(outcome.task_id)]) {
      if (id !== undefined) this.stops.set(id, { at, status: 'cancelled' })
    }
  }
}

/** Where Claude Code writes what it notifies its agent of. */
function notificationTexts(record: JsonRecord): string[] {
  const { type, operation, content } = record
  const { commandMode, prompt } = asRecord(record.attachment)
  if (type === 'queue-operation') return operation === 'enqueue' ? [textOf(content)] : []
  if (type === 'attachment') return commandMode === 'task-notification' ? [textOf(prompt)] : []
  if (type !== 'user') return []
  const said = messageContent(record)
  return Array.isArray(said) ? said.map(block => blockText(block) ?? '') : [textOf(said)]
}

/** The result of a subagent's call that only says that it now runs in the background. */
function isLaunchNotice(block: JsonRecord, outcome: JsonRecord): boolean {
  return (
    outcome.status === 'async_launched' || claudeResultText(block.content).startsWith('Async agent launched')
  )
}

function taskNamed({ task_id, shell_id }: JsonRecord): string | undefined {
  return wordsOf(task_id) ?? wordsOf(shell_id)
}

export function wordsOf(value: unknown): string | undefined {
  return beginning(textOf(value).trim(), MAX_WORDS_CHARS) || undefined
}

function recordEnd(ends: RecentMap<TaskEnd>, id: string, end: TaskEnd): void {
  ends.set(id, laterEnd(ends.get(id), end))
}

function laterEnd(known: TaskEnd | undefined, end: TaskEnd): TaskEnd {
  return known && known.at > end.at ? known : end
}
