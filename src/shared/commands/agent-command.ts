import { CONVERSATION_ID } from '../conversation-ids'
import type { CustomTemplate } from '../records/workspaces'
import { BOOLEAN, type CommandAgent, MANY_VALUES, NONINTERACTIVE, ONE_START, ONE_VALUE } from './agent-flags'
import { type CommandToken, lex } from './shell-lexer'

/** The expansion of a shell alias, if the name is one. */
export type ResolveAlias = (name: string) => string | undefined

const MAX_ALIAS_LEVELS = 4
const noAlias: ResolveAlias = () => undefined

/** The last component of a path. */
export function nameOf(word: string): string {
  return word.slice(word.lastIndexOf('/') + 1)
}

const CODEX_PROGRAM = /^codex(?:\.js|-(?:aarch64|x86_64|arm64)-[A-Za-z0-9_-]+)?$/

function executableAgent(word: string): CommandAgent | null {
  const name = nameOf(word)
  if (name === 'claude') return 'claude'
  return CODEX_PROGRAM.test(name) ? 'codex' : null
}

const ASSIGNMENT = /^[A-Za-z_][A-Za-z0-9_]*=/

/** The index of the word that names the last command's program, past environment words and an interpreter. */
export function commandStart(tokens: readonly CommandToken[]): number {
  let index = tokens.findLastIndex(token => token.kind === 'separator') + 1
  if (tokens[index]?.text === 'env') index++
  while (ASSIGNMENT.test(tokens[index]?.text ?? '')) index++
  if (/^(?:node|nodejs)$/.test(nameOf(tokens[index]?.text ?? ''))) index++
  return index
}

/** The agent that a command starts, also through aliases. */
export function commandAgent(command: string, resolveAlias = noAlias, aliasLevel = 0): CommandAgent | null {
  if (aliasLevel > MAX_ALIAS_LEVELS) return null
  const program = programOf(lex(command).tokens)
  if (!program) return null
  const agent = executableAgent(program.text)
  if (agent) return agent
  const expansion = resolveAlias(program.text)
  return expansion === undefined ? null : commandAgent(expansion, resolveAlias, aliasLevel + 1)
}

/** A template made for the chat opens there only when its command starts an agent that has one. */
export function templateOpensInChat(
  template: Pick<CustomTemplate, 'command' | 'openIn'>,
  resolveAlias = noAlias,
): boolean {
  return template.openIn === 'chat' && commandAgent(template.command, resolveAlias) !== null
}

function programOf(tokens: readonly CommandToken[]): CommandToken | null {
  const program = tokens[commandStart(tokens)]
  return program?.kind === 'word' && !program.dynamic ? program : null
}

/** How an agent's start command can be used again. */
export interface AgentCommandDecision {
  /** What to keep as the session's start command. */
  storedCommand: string
  /** What to type in front of a part that resumes or forks a conversation. */
  inputCommand: string
  /** The command starts the agent asked about. */
  recognized: boolean
  /** Every part of it was understood. */
  confident: boolean
  /** A conversation id, a prompt, a subcommand or what else was for one start was left out. */
  stripped: boolean
}

/**
 * Reads a start command for `agent`. Nothing is guessed: with one part not understood, the agent's bare name is
 * what gets typed again.
 */
export function decideAgentCommand(
  command: string,
  agent: CommandAgent,
  resolveAlias = noAlias,
  aliasLevel = 0,
): AgentCommandDecision {
  const line = command || agent
  const fallback = (recognized: boolean): AgentCommandDecision => ({
    storedCommand: line,
    inputCommand: agent,
    recognized,
    confident: false,
    stripped: false,
  })

  if (aliasLevel > MAX_ALIAS_LEVELS) return fallback(false)
  const { tokens, complete } = lex(line)
  const program = programOf(tokens)
  if (!program) return fallback(false)

  const started = executableAgent(program.text)
  if (started !== agent) {
    const expansion = started ? undefined : resolveAlias(program.text)
    if (expansion === undefined) return fallback(false)
    const alias = decideAgentCommand(expansion, agent, resolveAlias, aliasLevel + 1)
    // What an alias holds beyond plain flags would stand in front of the words typed after it.
    if (!alias.confident || alias.stripped) return fallback(alias.recognized)
  }
  if (!complete) return fallback(true)

  const flags = keptFlags(tokens.slice(tokens.indexOf(program) + 1), agent)
  if (!flags) return fallback(true)
  const base = flags.stripped
    ? [line.slice(0, program.end), ...flags.kept.map(token => token.raw)].join(' ')
    : line
  return {
    storedCommand: base,
    inputCommand: base.trim(),
    recognized: true,
    confident: true,
    stripped: flags.stripped,
  }
}

const ANSWERS_AND_ENDS = new Set(['--help', '-h', '--version', '-V'])
const CLAUDE_OTHER_MODE = /^(?:-p|--print|--continue|-c|--fork-session)/
const CONVERSATION_FLAGS = new Set(['--resume', '-r', '--session-id'])

/** The flags to start the agent with again, or null when a word is not understood. */
function keptFlags(
  tokens: readonly CommandToken[],
  agent: CommandAgent,
): { kept: CommandToken[]; stripped: boolean } | null {
  const kept: CommandToken[] = []
  let stripped = false
  let next = 0
  const isValue = (token: CommandToken | undefined): token is CommandToken =>
    token?.kind === 'word' && !token.dynamic && !token.text.startsWith('-')

  while (next < tokens.length) {
    const token = tokens[next++]!
    if (token.kind !== 'word' || token.dynamic) return null
    const word = token.text

    const equals = word.startsWith('-') ? word.indexOf('=') : -1
    const flag = equals < 0 ? word : word.slice(0, equals)
    const joinedValue = equals < 0 ? null : word.slice(equals + 1)

    if ((agent === 'codex' && word === 'resume') || CONVERSATION_FLAGS.has(flag)) {
      const id = joinedValue ?? tokens[next++]?.text
      if (!id || !CONVERSATION_ID.test(id)) return null
      stripped = true
      continue
    }
    if (ANSWERS_AND_ENDS.has(word) || (agent === 'claude' && CLAUDE_OTHER_MODE.test(word))) return null

    if (word === '--' || !word.startsWith('-')) {
      if (NONINTERACTIVE[agent].has(word)) return null
      // A prompt or a subcommand: it and all that follows belong to that one start.
      return { kept, stripped: true }
    }

    if (ONE_START[agent].has(word)) {
      stripped = true
      continue
    }
    if (BOOLEAN[agent].has(flag)) {
      if (joinedValue !== null) return null
      kept.push(token)
      continue
    }
    const takesMany = MANY_VALUES[agent].has(flag)
    if (!takesMany && !ONE_VALUE[agent].has(flag)) return null
    kept.push(token)
    if (joinedValue !== null) {
      if (joinedValue === '') return null
      continue
    }
    if (!isValue(tokens[next])) return null
    do kept.push(tokens[next++]!)
    while (takesMany && isValue(tokens[next]))
  }
  return { kept, stripped }
}
