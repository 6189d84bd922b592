import { lex } from './shell-lexer'

/** What only makes the shell ready for the commands after it, and may be done any number of times. */
const PREPARATIONS = new Set([
  ...['cd', 'source', '.', 'export', 'unset', 'alias', 'ulimit', 'umask'],
  ...['nvm', 'fnm', 'asdf', 'mise', 'conda', 'pyenv'],
])
const ASSIGNMENT = /^[A-Za-z_]\w*=/

/**
 * A command for typing once more without the person. What else they did in the line before its last command, such as
 * "git pull", they did only once.
 */
export function withPreparationsOnly(line: string): string {
  const { tokens, complete } = lex(line)
  if (!complete) return line
  let kept = ''
  let start = 0
  tokens.forEach((token, index) => {
    const next = tokens[index + 1]
    if (token.kind !== 'separator' || !next) return
    const words = tokens.slice(start, index)
    if (isPreparation(words)) kept += line.slice(words[0]!.start, next.start)
    start = index + 1
  })
  return kept + line.slice(tokens[start]?.start ?? 0)
}

export function isPreparation(command: readonly { text: string; kind: string }[]): boolean {
  if (command.length === 0 || command.some(({ kind }) => kind !== 'word')) return false
  return PREPARATIONS.has(command[0]!.text) || command.every(({ text }) => ASSIGNMENT.test(text))
}
