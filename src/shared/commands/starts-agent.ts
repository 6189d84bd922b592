import { agentNamed } from '../agents'
import { commandStart, nameOf, type ResolveAlias } from './agent-command'
import { isPreparation } from './preparations'
import { type CommandToken, lex } from './shell-lexer'

const MAX_LEVELS = 4

/** Whether a command line starts an agent sooner or later, also by way of other programs, as `ssh box -t claude` does. */
export function startsAgent(line: string, resolveAlias: ResolveAlias = () => undefined, level = 0): boolean {
  if (level > MAX_LEVELS) return false
  return commandsIn(lex(line).tokens).some(command => {
    if (isPreparation(command)) return false
    const program = command[commandStart(command)]
    const alias = program && resolveAlias(program.text)
    if (alias !== undefined && startsAgent(alias, resolveAlias, level + 1)) return true
    return command.some(word => {
      // An argument that merely ends like an agent's name is a file of that name.
      const isProgram = word === program || word.text.includes('/bin/')
      if (agentNamed(isProgram ? nameOf(word.text) : word.text)) return true
      return word.text.includes(' ') && startsAgent(word.text, resolveAlias, level + 1)
    })
  })
}

function commandsIn(tokens: readonly CommandToken[]): CommandToken[][] {
  const commands: CommandToken[][] = [[]]
  for (const token of tokens) {
    if (token.kind === 'word') commands.at(-1)!.push(token)
    else commands.push([])
  }
  return commands
}
