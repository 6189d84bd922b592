import type { AgentPrompt, PromptOption } from '../../../shared/conversation/agent-prompt'
import type { ConversationTurn, ToolPart } from '../../../shared/conversation/turns'
import { showInvisible } from '../../../shared/text/invisible'
import { asRecord, type JsonRecord, parseRecord, textOf } from '../../disk/json-record'
import { patchFiles } from '../../transcript/codex/calls'
import { CUT_OFF } from './option-scan'

const MOST_LINES = 2000
/** So many of the rows on the screen tell which call they belong to. */
const COMPARED_ROWS = 3
/** With a command or a file. */
const OPENCODE_PERMISSION = /^(Permission required): (\$|→ Edit) (.+)/
const CODEX_EDITS = /^Would you like to make the following edits\?$/
/** Before the lines of a file that is written. */
const LINE_NUMBER = /^\s*\d+ /

/**
 * A question about a call, with all of that call as the conversation's records have it: the screen holds a part of a long
 * one only, and nobody should allow what they haven't seen.
 */
export function withWholeCall(prompt: AgentPrompt, turns: readonly ConversationTurn[]): AgentPrompt {
  if (prompt.options.some(({ label }) => label === CUT_OFF)) return withAllOptions(prompt, turns)
  const permission = OPENCODE_PERMISSION.exec(prompt.question)
  if (prompt.agent === 'opencode' && permission) return withPermittedCall(prompt, permission, turns)
  if (prompt.agent === 'codex' && CODEX_EDITS.test(prompt.question)) return withPatch(prompt, turns)
  const isPlan = prompt.kind === 'plan'
  if (!isPlan && prompt.context[0] !== CUT_OFF) return prompt
  const shown = prompt.context.filter(row => !row.startsWith(CUT_OFF)).slice(0, COMPARED_ROWS)
  const asked = pendingCalls(turns)
    .map(call => linesOf(call, isPlan).map(showInvisible))
    .filter(lines => lines.join('') !== '' && ((isPlan && shown.length === 0) || holds(lines, shown)))
  // Of several that read alike, nobody can tell which one is meant.
  const [lines] = asked
  return lines && asked.length === 1 ? { ...prompt, context: lines.slice(0, MOST_LINES) } : prompt
}

/** The question names a file, or as much of a command as has room on the screen. */
function withPermittedCall(
  prompt: AgentPrompt,
  [, heading = '', sign = '', about = '']: RegExpExecArray,
  turns: readonly ConversationTurn[],
): AgentPrompt {
  const asked = pendingCalls(turns).filter(({ input }) => {
    const { command, filePath, file_path = filePath } = asRecord(parseRecord(input))
    if (sign !== '$') return textOf(file_path).endsWith(about)
    return lettersOf([textOf(command)]).startsWith(lettersOf([about]))
  })
  const [call] = asked
  if (!call || asked.length > 1 || asRecord(parseRecord(call.input)).command === about) return prompt
  return {
    ...prompt,
    question: heading,
    context: linesOf(call, false).slice(0, MOST_LINES).map(showInvisible),
  }
}

/** The question names the files, and the screen above it folds the patch. */
function withPatch(prompt: AgentPrompt, turns: readonly ConversationTurn[]): AgentPrompt {
  const named = lettersOf(prompt.context)
  const [call, ...others] = pendingCalls(turns).filter(
    ({ name, input }) =>
      name === 'apply_patch' && patchFiles(input).some(file => named.includes(lettersOf([file]))),
  )
  if (!call || others.length > 0) return prompt
  const lines = call.input.split('\n').map(showInvisible)
  return { ...prompt, context: [...prompt.context, '', ...lines].slice(0, MOST_LINES) }
}

/** A question of the agent's own, whose answers aren't all on the screen. */
function withAllOptions(prompt: AgentPrompt, turns: readonly ConversationTurn[]): AgentPrompt {
  const asked = pendingCalls(turns)
    .flatMap(({ input }) => recordsIn(asRecord(parseRecord(input))['questions']))
    .filter(({ question }) => lettersOf([textOf(question)]) === lettersOf([prompt.question]))
  if (asked.length !== 1) return prompt
  const all = recordsIn(asked[0]!['options'])
  const options = prompt.options.map((option): PromptOption => {
    const { label, description } = all[option.index] ?? {}
    if (option.label !== CUT_OFF || typeof label !== 'string') return option
    const more = textOf(description)
    return { ...option, label: showInvisible(label), ...(more && { description: showInvisible(more) }) }
  })
  return { ...prompt, options }
}

const recordsIn = (list: unknown): JsonRecord[] => (Array.isArray(list) ? list.map(asRecord) : [])

function pendingCalls(turns: readonly ConversationTurn[]): ToolPart[] {
  const answer = turns.findLast(({ role }) => role === 'assistant')
  return (answer?.parts.filter(part => part.kind === 'tool' && part.state === 'pending') as ToolPart[]) ?? []
}

function linesOf({ name, input }: ToolPart, isPlan: boolean): string[] {
  const { description, command, plan, ...values } = asRecord(parseRecord(input))
  if (isPlan) return textOf(plan).split('\n')
  if (typeof command === 'string') return [name, textOf(description), ...command.split('\n')].filter(Boolean)
  return [name, ...Object.entries({ ...values, ...(description ? { description } : {}) }).flatMap(valueLines)]
}

function valueLines([key, value]: [string, JsonRecord[string]]): string[] {
  const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2)
  const lines = text.split('\n')
  return lines.length === 1 ? [`${key}: ${text}`] : [`${key}:`, ...lines]
}

/** Screens draw texts without their marks and break them where they like. */
function holds(lines: readonly string[], shown: readonly string[]): boolean {
  const whole = lettersOf(lines)
  const withoutNumbers = shown.map(row => row.replace(LINE_NUMBER, ''))
  return lettersOf(shown) !== '' && [shown, withoutNumbers].some(rows => whole.includes(lettersOf(rows)))
}

const lettersOf = (rows: readonly string[]) => rows.join('').replace(/[^\p{L}\p{N}]/gu, '')
