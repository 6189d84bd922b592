import { isPlainWord } from './plain-start-command'
import { lex } from './shell-lexer'

/** Whether every shell takes the folder's name as it is when it stands in single quotes. */
export function isQuotable(folder: string): boolean {
  return /^[^'\\!\x00-\x1f\x7f]+$/.test(folder)
}

/** A command that runs in a folder; the last change of folder that it made itself gives way. */
export function commandIn(folder: string, command: string): string {
  const change = `cd ${isPlainWord(folder) ? folder : `'${folder}'`}`
  const { tokens } = lex(command)
  const isSeparator = (index: number) => tokens[index]?.kind === 'separator'
  const own = tokens.findLastIndex(
    ({ text }, index) => text === 'cd' && (index === 0 || isSeparator(index - 1)),
  )
  const next = tokens.findIndex((_, index) => index > own && isSeparator(index))
  if (own < 0 || next < 0) return `${change}; ${command}`
  return command.slice(0, tokens[own]!.start) + change + command.slice(tokens[next - 1]!.end)
}
