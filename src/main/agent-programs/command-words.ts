import { nameOf } from '../../shared/commands/agent-command'
import { isPlainWord } from '../../shared/commands/plain-start-command'
import { splitWords } from './processes/process-table'

/** The words after an agent's program, or after its script where an interpreter runs it. Null for other programs. */
export function argumentsOf(argv: string, names: readonly string[]): string[] | null {
  const words = splitWords(argv)
  const [program = '', script = ''] = words.map(nameOf)
  if (names.includes(program)) return words.slice(1)
  return (program === 'node' || program === 'bun') && names.includes(script) ? words.slice(2) : null
}

/** The part of a flag before its value. */
export function flagOf(word: string): string {
  return word.replace(/=.*$/s, '')
}

interface KeptFlags {
  /** Flags whose value is the next word. */
  withValue: ReadonlySet<string>
  /** Flags that choose or begin a conversation: the new start names its own. */
  dropped: ReadonlySet<string>
  /** The same, together with their value. */
  droppedWithValue: ReadonlySet<string>
}

/**
 * A command that starts the agent again as it was started. It will be typed into a shell, and a process's arguments
 * have lost their quoting: with a word in which a shell could read more, only the program's name is left.
 */
export function startCommand(program: string, words: readonly string[], flags: KeptFlags): string {
  if (!words.every(isPlainWord)) return program
  const kept = [program]
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!
    if (flags.droppedWithValue.has(word)) index++
    else if (!word.startsWith('-') || flags.dropped.has(word) || flags.droppedWithValue.has(flagOf(word)))
      continue
    else if (flags.withValue.has(word)) kept.push(...words.slice(index, ++index + 1))
    else kept.push(word)
  }
  return kept.join(' ')
}
