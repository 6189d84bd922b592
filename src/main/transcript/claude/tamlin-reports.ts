/*
 * Takes apart texts that consist only of the wrapper's own notes and turns them into notices and
 * task reports. tamlinMessages eats the text from the front, trying a task report, then a
 * truncation line, then a tagged element, until nothing or something foreign is left. Foreign text
 * other than a goal order makes it return null, and whatever was gathered is lost with it.
 * tamlinTaskReport reads one report and says how many characters it used, which lets the loop move
 * on.
 */
import type { NoticePart, TaskReport } from '../../../shared/conversation/turns'
import { reportedResult } from './task-result'

const GOAL_OPENER = 'Continue working toward the active thread goal.\n'

/** Whether a text is the wrapper's order to go on with a goal; it holds the goal, not a prompt. */
export function isGoalContinuation(text: string): boolean {
  return (
    text.startsWith(GOAL_OPENER) &&
    text.includes('\n<untrusted_objective>\n') &&
    text.includes('\n</untrusted_objective>\n')
  )
}

const TASK_COMPLETION =
  /^task completion (?:\(resumed turn\) )?name:(\S+) id:(st_[A-Za-z0-9_-]+) ((?:[^\n]* )?status:\S+ duration:[^\n]*)\nresult:"/

/** A finished task as the wrapper reports it at the start of a text, and how much of the text that takes. */
export function tamlinTaskReport(text: string): { task: TaskReport; length: number } | null {
  const [head, name, id, fields] = TASK_COMPLETION.exec(text) ?? []
  if (head === undefined || name === undefined || id === undefined || fields === undefined) return null

  // The answer isn't escaped: what follows its closing quote tells where it ends.
  const trailer = new RegExp(
    `"\\n(?:result_file:\\S+\\n)?next:Use task_send\\(\\{ to: "${id}", message: "\\.\\.\\." \\}\\) to continue\\.(?=\\n\\n|$)`,
    'g',
  )
  // Starts the search behind the opening quote; exec heeds lastIndex because of the g flag. The id
  // can stand in the pattern unescaped, since TASK_COMPLETION admits only letters, digits,
  // underscores and hyphens in it.
  trailer.lastIndex = head.length
  const end = trailer.exec(text)
  // The head itself ends in a quote, so without the length check a text that stops right there
  // would pass as a report with a closing quote.
  if (!end && !(text.length > head.length && text.endsWith('"'))) return null

  const answer = text.slice(head.length, end ? end.index : -1)
  return { task: taskReport(id, name, fields, answer), length: end ? trailer.lastIndex : text.length }
}

const TASK_AGENT = /(?:^| )(?:agent|category):([^\s(]+)(?: ?\(([^)]+)\))?/
const FALLBACK_MODEL = / fallback:.*?->(.+?) status:/
/**
 * The value may hold spaces, as in "1h 2m 3.5s", so it runs up to one of the listed fields or the
 * end.
 */
const TASK_DURATION = /(?:^| )duration:(.*?)(?= tokens:| tools:| tps:|$)/

function taskReport(id: string, name: string, fields: string, answer: string): TaskReport {
  const [, agent = null, model = null] = TASK_AGENT.exec(fields) ?? []
  return {
    id,
    title: name === id ? (agent ?? id) : name,
    agent,
    model: FALLBACK_MODEL.exec(fields)?.[1]?.trim() ?? model,
    status: endStatus(field(fields, 'status')),
    duration_ms: durationMs(TASK_DURATION.exec(fields)?.[1] ?? ''),
    turns: null,
    tool_calls: count(field(fields, 'tools')),
    tokens: count(field(fields, 'tokens')),
    ...reportedResult(answer),
  }
}

function field(fields: string, key: string): string | undefined {
  return new RegExp(`(?:^| )${key}:(\\S+)`).exec(fields)?.[1]
}

/**
 * A shortened number such as 1k gives null rather than 1.
 */
function count(value: string | undefined): number | null {
  return value !== undefined && /^\d+$/.test(value) ? Number(value) : null
}

/**
 * An unknown or absent status counts as failed.
 */
function endStatus(status: string | undefined): TaskReport['status'] {
  if (status === 'completed') return 'completed'
  return status === 'cancelled' || status === 'canceled' || status === 'aborted' ? 'cancelled' : 'failed'
}

const UNIT_MS: Readonly<Record<string, number>> = { h: 3_600_000, m: 60_000, s: 1_000, ms: 1 }

/**
 * Adds up each amount times its unit: "1h 2m 3.5s" gives 3,600,000 + 120,000 + 3,500 = 3,723,500.
 * A text without an amount, such as "?", gives null and not zero.
 */
function durationMs(text: string): number | null {
  const amounts = [...text.matchAll(/(?<!\d)(\d+(?:\.\d+)?)(ms|h|m|s)\b/g)]
  if (amounts.length === 0) return null
  return Math.round(amounts.reduce((sum, [, amount, unit]) => sum + Number(amount) * UNIT_MS[unit!]!, 0))
}

const TAMLIN_WRAPPERS: ReadonlySet<string> = new Set([
  'system-reminder',
  'recalled-memory',
  'memory_notice',
  'goal_stall_check',
  'system-interrupt',
  'environment_context',
  'ultrawork-mode',
  'kibitzer-wake',
  'kibitzer-seed',
  'kibitzer-reseed',
  'peer_message',
])

function isTamlinWrapper(tag: string): boolean {
  return TAMLIN_WRAPPERS.has(tag) || /^qev-[a-z0-9-]+$/.test(tag)
}

const WRAPPED = /^\s*<([A-Za-z_][\w-]*)((?:\s[^>]*)?)>([\s\S]*?)<\/\1>\s*/
const TAIL_CAPPED =
  /^\[…notification tail capped…\]\nBuffered output overflowed; full output: \S+(?:\s*$|\n\n)/

/**
 * What a text made only of the wrapper's own notes has to show: messages of other sessions and task reports.
 * Null when it holds anything else, which is then the person's.
 */
export function tamlinMessages(text: string): (NoticePart | TaskReport)[] | null {
  const messages: (NoticePart | TaskReport)[] = []
  let left = text
  let taken = false
  while (left !== '') {
    const report = tamlinTaskReport(left)
    if (report) {
      messages.push(report.task)
      left = left.slice(report.length).replace(/^\n\n/, '')
      taken = true
      continue
    }
    // A truncation line counts only behind something already taken; on its own it stays the
    // person's text.
    const capped = taken && TAIL_CAPPED.exec(left)
    if (capped) {
      left = left.slice(capped[0].length)
      continue
    }
    // Whitespace around the element goes with it, so that a report behind it stands at the very
    // start, where its anchored pattern needs it.
    const [element, tag = '', attributes = '', body = ''] = WRAPPED.exec(left) ?? []
    if (element === undefined || !isTamlinWrapper(tag)) break
    if (tag === 'peer_message' && body.trim() !== '') messages.push(peerMessage(attributes, body))
    left = left.slice(element.length)
    taken = true
  }
  // An empty text gives null too, because nothing was taken.
  return taken && (left.trim() === '' || isGoalContinuation(left)) ? messages : null
}

function peerMessage(attributes: string, body: string): NoticePart {
  const sender = /\sfrom="([^"]*)"/.exec(attributes)?.[1] ?? ''
  return { kind: 'notice', text: body.trim(), source: `peer:${sender.trim()}` }
}
