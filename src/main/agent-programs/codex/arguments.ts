import { nameOf } from '../../../shared/commands/agent-command'
import { NONINTERACTIVE, ONE_VALUE } from '../../../shared/commands/agent-flags'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { startCommand } from '../command-words'
import { agentExecutable } from '../processes/agent-processes'
import { splitWords } from '../processes/process-table'

const FLAGS_WITH_VALUE = ONE_VALUE.codex

const ANSWERS_AND_ENDS = ['-h', '--help', '-V', '--version']
/** Words that make a Codex start something other than a new conversation on the screen. */
const NON_INTERACTIVE: ReadonlySet<string> = new Set([...NONINTERACTIVE.codex, 'resume', ...ANSWERS_AND_ENDS])

/** Whether these words start a new Codex conversation in the terminal. */
export function isInteractiveCodex(words: readonly string[]): boolean {
  if (nameOf(words[0] ?? '') !== 'codex') return false
  for (let index = 1; index < words.length; index++) {
    const word = words[index]!
    if (FLAGS_WITH_VALUE.has(word)) index++
    else if (NON_INTERACTIVE.has(word)) return false
    else if (!word.startsWith('-')) return true
  }
  return true
}

interface CodexResumePosition {
  id: string
  /** The words without "resume" and the id. */
  baseCommand: string
  resumeIndex: number
}

/** Reads "codex [flags] resume <id> [flags]"; anything more, such as a prompt, is not a plain resume. */
export function parseCodexResumePosition(words: readonly string[]): CodexResumePosition | null {
  const executable = agentExecutable(words)
  if (executable?.kind !== 'codex') return null
  const resumeIndex = skipFlags(words, executable.index + 1)
  if (resumeIndex === null || words[resumeIndex] !== 'resume') return null
  const id = words[resumeIndex + 1] ?? ''
  if (!CONVERSATION_ID.test(id) || skipFlags(words, resumeIndex + 2) !== words.length) return null
  return { id, baseCommand: words.toSpliced(resumeIndex, 2).join(' '), resumeIndex }
}

/** The conversation that a running Codex was started to resume. Its arguments have lost their quoting. */
export function codexResumeFromArgv(argv: string): string | null {
  const words = splitWords(argv)
  if (agentExecutable(words)?.kind !== 'codex') return null
  for (let index = words.length - 2; index >= 1; index--) {
    const id = words[index + 1]!
    if (words[index] !== 'resume' || !CONVERSATION_ID.test(id)) continue
    return skipFlags(words, index + 2) === words.length ? id : null
  }
  return null
}

/** Pictures belong to the first message, "--last" and "--all" to the choice of a conversation. */
const KEPT_FLAGS = {
  withValue: FLAGS_WITH_VALUE,
  dropped: new Set(['--last', '--all']),
  droppedWithValue: new Set(['-i', '--image']),
}

/** What starts a running Codex again, without its conversation. */
export function resumableCodexCommand(argv: string): string {
  const words = splitWords(argv)
  return startCommand('codex', words.slice((agentExecutable(words)?.index ?? 0) + 1), KEPT_FLAGS)
}

/**
 * Whether this process is a Codex without a screen that serves others. Today's Codexes share one: the first of them starts
 * it, and it holds the conversations of all.
 */
export const isCodexServer = (argv: string) => startOf(argv)?.subcommand === 'app-server'

/** Whether a process talks with a person. Further words may be those of a prompt: only names that are surely none count. */
export function isCodexOnScreen(argv: string): boolean {
  const start = startOf(argv)
  if (!start || start.flags.some(word => ANSWERS_AND_ENDS.includes(word))) return false
  return start.subcommand !== 'app-server' && start.subcommand !== 'mcp-server'
}

/** A running Codex's flags, and the first word behind them, if there is one; null for other programs. */
function startOf(argv: string): { flags: string[]; subcommand: string | undefined } | null {
  const words = splitWords(argv)
  const executable = agentExecutable(words)
  if (executable?.kind !== 'codex') return null
  const begin = executable.index + 1
  const end = skipFlags(words, begin) ?? words.length
  return { flags: words.slice(begin, end), subcommand: words[end] }
}

/** The index of the first word from `start` on that is neither a flag nor a flag's value; null when a value is missing. */
function skipFlags(words: readonly string[], start: number): number | null {
  let index = start
  while (index < words.length && words[index]!.startsWith('-')) {
    index += FLAGS_WITH_VALUE.has(words[index]!) ? 2 : 1
  }
  return index > words.length ? null : index
}
