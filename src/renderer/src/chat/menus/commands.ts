/*
 * Ranks the commands that fit a typed trigger and finds or rewrites command words in text. A
 * command without a trigger of its own goes by "/", and ranking, rewriting and the menu's rows
 * rely on that same rule.
 */
import type { ChatCommand } from '../../../../shared/conversation/chat-command'
import { type CommandPrefix, type SlashTrigger, skillPrefix } from './trigger'

const MAX_COMMANDS = 40

export const prefixOf = ({ trigger }: ChatCommand): CommandPrefix => trigger ?? '/'

/** How often each command was chosen in this page. */
export type CommandUsage = Readonly<Record<string, number>>

/** The commands that a trigger may mean, the likeliest first. */
export function rankCommands(
  commands: readonly ChatCommand[],
  { prefix, query, inline }: SlashTrigger,
  usage: CommandUsage = {},
): ChatCommand[] {
  const wanted = query.toLowerCase()
  // Uses that come with the command and those counted in this page are added up: 1 and 2 make 3.
  const usesOf = ({ name, uses = 0 }: ChatCommand) => uses + (Object.hasOwn(usage, name) ? usage[name]! : 0)
  return commands
    .filter(command => prefixOf(command) === prefix && !(inline && command.source === 'builtin'))
    .map(command => ({
      command,
      score: matchScore(command.name.toLowerCase(), wanted),
      uses: usesOf(command),
      isBuiltin: Number(command.source === 'builtin'),
    }))
    .filter(({ score }) => score > 0)
    .sort(
      (a, b) =>
        b.score - a.score ||
        b.uses - a.uses ||
        a.isBuiltin - b.isBuiltin ||
        a.command.name.localeCompare(b.command.name),
    )
    .slice(0, MAX_COMMANDS)
    .map(({ command }) => command)
}

/**
 * For "rev": "review" gets 3, "pr-review" 2 for its second part, "prereview" 1, "other" 0, which
 * drops it. An empty query gives all 1, so use decides.
 */
function matchScore(name: string, query: string): number {
  if (query === '') return 1
  if (name === query) return 4
  if (name.startsWith(query)) return 3
  if (name.split(/[:-]/).some(part => part.startsWith(query))) return 2
  return name.includes(query) ? 1 : 0
}

/** A command's name behind its prefix, standing by itself. */
export const COMMAND_WORD = /(?<!\S)([/$])([\w:.-]+)(?!\S)/

/**
 * The pattern has no g flag, so test() keeps no position between calls.
 */
export const mayNameCommand = (text: string) => COMMAND_WORD.test(text)

const FIRST_COMMAND = /^(\s*)([/$])([\w:.-]+)(?!\S)/

/** Writes the skill that a text begins with as this agent calls it: "/review" is "$review" for Codex. */
export function skillTriggerFor(text: string, commands: readonly ChatCommand[], codex: boolean): string {
  const [start, space = '', prefix, name] = FIRST_COMMAND.exec(text) ?? []
  const wanted = skillPrefix(codex)
  if (start === undefined || prefix === wanted) return text
  const named = commands.filter(command => command.name === name)
  // A command that exists under the typed prefix is meant as it stands, even if a skill shares its
  // name.
  if (named.some(command => prefixOf(command) === prefix)) return text
  const isSkill = named.some(command => prefixOf(command) === wanted && command.source !== 'builtin')
  return isSkill ? `${space}${wanted}${text.slice(space.length + 1)}` : text
}
