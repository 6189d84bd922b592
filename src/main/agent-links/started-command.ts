import { commandStart, decideAgentCommand, type ResolveAlias } from '../../shared/commands/agent-command'
import { withPreparationsOnly } from '../../shared/commands/preparations'
import { lex } from '../../shared/commands/shell-lexer'
import { splitWords } from '../agent-programs/processes/process-table'

/** What resumed the conversation before. */
const OWN_RESUME = /\s+(?:(?:--resume|-r)(?:\s+[0-9a-f-]{36})?|--continue|-c)\s*$/i
/** Flags of Claude Code with which it does or reads more without asking, or may. */
const PERMITS = /\s--(?:(?:allow-)?dangerously|permission|allowed|add-dir|settings)/i

export const withoutResume = (command: string) => command.replace(OWN_RESUME, '')

export const startsClaude = (command: string, resolveAlias?: ResolveAlias) =>
  command !== '' && decideAgentCommand(command, 'claude', resolveAlias).recognized

/** What starts Claude Code in a command of several lines, of which only the last one is known to have been entered. */
export function claudeStartIn(command: string, resolveAlias?: ResolveAlias): string {
  const commands: string[] = []
  for (const line of command.split('\n')) {
    const before = commands.at(-1)
    // A quote that is open, or a backslash.
    const goesOn = before !== undefined && !lex(before).complete
    if (goesOn) commands.pop()
    commands.push(goesOn ? `${before.replace(/\\$/, '')} ${line.trim()}` : line.trim())
  }
  return commands.findLast(one => startsClaude(one, resolveAlias)) ?? 'claude'
}

/**
 * What starts the Claude Code again that somebody's command has started: empty when that can't be told, null when Orvane itself
 * has brought the agent back. `usual` may have started another one before.
 */
export function claudeStart(by: string | null, usual: string, resolveAlias?: ResolveAlias): string {
  if (by === null) return usual
  const entered = withoutResume(by)
  if (startsClaude(entered, resolveAlias)) {
    const { confident, storedCommand } = decideAgentCommand(entered, 'claude', resolveAlias)
    const words = argumentsIn(entered, resolveAlias)
    const isUsual = startsClaude(usual, resolveAlias) && wasStartedBy(usual, words, resolveAlias)
    return !confident && isUsual ? usual : withPreparationsOnly(storedCommand)
  }
  // Nobody knows what an alias permits tomorrow. A person's own script only waits at the prompt.
  const isHarmless = startsClaude(usual) ? !PERMITS.test(usual) : !startsClaude(usual, resolveAlias)
  return isHarmless ? usual : 'claude'
}

/** Whether an agent that runs with these words can come from that command. */
export function wasStartedBy(
  command: string,
  words: readonly string[],
  resolveAlias?: ResolveAlias,
): boolean {
  return argumentsIn(command, resolveAlias).every(word => words.includes(word))
}

/** The words behind a command's program, and those of its alias. */
function argumentsIn(command: string, resolveAlias?: ResolveAlias): string[] {
  const { program, words } = wordsIn(command)
  return [...wordsIn(resolveAlias?.(program) ?? '').words, ...words]
}

function wordsIn(command: string): { program: string; words: string[] } {
  const { tokens } = lex(command)
  const start = commandStart(tokens)
  const words = tokens.slice(start + 1).flatMap(({ text }) => splitWords(text))
  return { program: tokens[start]?.text ?? '', words }
}
