import { isPlainWord } from './plain-start-command'
import { lex } from './shell-lexer'

/** Whether every shell takes the folder's name as it is when it stands in single quotes. */
export function isQuotable(folder: string): boolean {
  return /^[^'\\!\x00-\x1f\x7f]+$/.test(folder)
}

/** A command that runs in a folder; the last change of folder that it made itself gives way. */
export function commandIn(folder: string, command: string): string {
  const change = `cd ${isPlainWord(folder) ? folder : `'${folder}'`}`
  const own = ownChange(command)
  return own ? command.slice(0, own.start) + change + command.slice(own.end) : `${change}; ${command}`
}

/** Whether the command changes the folder before the agent starts. */
export function leavesFolder(command: string): boolean {
  return ownChange(command) !== null
}

/** Where the last change of folder stands that a command makes for what follows. */
function ownChange(command: string): { start: number; end: number } | null {
  const { tokens } = lex(command)
  const isSeparator = (index: number) => tokens[index]?.kind === 'separator'
  const own = tokens.findLastIndex(
    ({ text }, index) => text === 'cd' && (index === 0 || isSeparator(index - 1)),
  )
  const next = tokens.findIndex((_, index) => index > own && isSeparator(index))
  return own < 0 || next < 0 ? null : { start: tokens[own]!.start, end: tokens[next - 1]!.end }
}
