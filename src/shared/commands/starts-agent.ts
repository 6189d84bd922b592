import { type AgentKind, agentNamed } from '../agents'
import { commandStart, nameOf, type ResolveAlias } from './agent-command'
import { isTaskIn } from './agent-task'
import { isPreparation } from './preparations'
import { type CommandToken, lex } from './shell-lexer'

const MAX_LEVELS = 4
const noAlias: ResolveAlias = () => undefined

/** Whether a command line starts an agent sooner or later, also by way of other programs, as `ssh box -t claude` does. */
export function startsAgent(line: string, resolveAlias = noAlias): boolean {
  return agentStarts(line, resolveAlias).length > 0
}

/** Whether it also tells one what to do. */
export function givesTask(line: string, resolveAlias = noAlias): boolean {
  return agentStarts(line, resolveAlias).some(({ agent, behind, isFed }) => isFed || isTaskIn(agent, behind))
}

interface AgentStart {
  agent: AgentKind
  /** The words behind its name. */
  behind: string[]
  /** It reads a file, or what another command prints. */
  isFed: boolean
}

function agentStarts(line: string, resolveAlias: ResolveAlias, level = 0): AgentStart[] {
  if (level > MAX_LEVELS) return []
  return commandsIn(lex(line).tokens).flatMap(({ words, isFed }) => {
    if (isPreparation(words)) return []
    const within = (text: string) =>
      agentStarts(text, resolveAlias, level + 1).map(start => ({ ...start, isFed: start.isFed || isFed }))
    const at = commandStart(words)
    const alias = words[at] && resolveAlias(words[at].text)
    const aliased =
      alias === undefined ? [] : within([alias, ...words.slice(at + 1).map(({ raw }) => raw)].join(' '))
    if (aliased.length > 0) return aliased

    // An argument that merely ends like an agent's name is a file of that name.
    const agents = words.map(({ text }, index) =>
      agentNamed(index === at || text.includes('/bin/') ? nameOf(text) : text),
    )
    const named = agents[at] ? at : agents.findLastIndex(agent => agent !== null)
    const agent = agents[named]
    if (agent) return [{ agent, behind: words.slice(named + 1).map(({ text }) => text), isFed }]
    return words.flatMap(({ text }) => (text.includes(' ') ? within(text) : []))
  })
}

interface Command {
  words: CommandToken[]
  isFed: boolean
}

function commandsIn(tokens: readonly CommandToken[]): Command[] {
  const commands: Command[] = [{ words: [], isFed: false }]
  const isOperator = (index: number, text: string) =>
    tokens[index]?.kind === 'control' && tokens[index].text === text
  tokens.forEach((token, index) => {
    const command = commands.at(-1)!
    const isTarget = isOperator(index - 1, '>')
    if (isOperator(index, '<')) command.isFed = true
    else if (isOperator(index, '>') || isTarget) return
    else if (token.kind === 'word') command.words.push(token)
    else commands.push({ words: [], isFed: isOperator(index, '|') && !isOperator(index - 1, '|') })
  })
  return commands
}
