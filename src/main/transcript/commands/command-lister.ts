import { join } from 'node:path'
import type { AgentThatCan } from '../../../shared/agents'
import { claudeBuiltins, codexBuiltins } from '../../../shared/conversation/builtin-commands'
import type { ChatCommand } from '../../../shared/conversation/chat-command'
import { claudePluginCommands, claudeSkillUsage } from './claude-config'
import { ancestorsToRepoRoot, commandsIn, type SearchBudget, skillsIn } from './search'

interface CommandFolders {
  home: string
  claudeConfigDir(): string
  codexHome(): string
}

type ListedAgent = AgentThatCan<'listCommands'>
export type ChatCommandLister = (agent: ListedAgent, cwd?: string) => readonly ChatCommand[]

const MAX_FOLDERS = 600
const CACHE_MS = 30_000
const CLAUDE_SKILL_LEVELS = 1
const CODEX_SKILL_LEVELS = 6

const LISTS = { claude: claudeCommands, codex: codexCommands } satisfies Record<ListedAgent, unknown>

/**
 * Makes the function that lists what a person can type at the start of a message: built-in commands and what the
 * user's and the project's folders hold.
 */
export function createChatCommandLister(dirs: CommandFolders): ChatCommandLister {
  const cache = new Map<string, { at: number; commands: readonly ChatCommand[] }>()
  return (agent, cwd) => {
    const key = `${agent}\0${cwd ?? ''}`
    for (const [old, { at }] of cache) if (Date.now() - at >= CACHE_MS) cache.delete(old)
    const known = cache.get(key)
    if (known) return known.commands

    const folders = cwd ? ancestorsToRepoRoot(cwd, dirs.home) : []
    const commands = LISTS[agent](dirs, folders)
    cache.set(key, { at: Date.now(), commands })
    return commands
  }
}

function claudeCommands(dirs: CommandFolders, folders: readonly string[]): ChatCommand[] {
  const budget: SearchBudget = { folders: MAX_FOLDERS }
  const config = dirs.claudeConfigDir()
  const skills = (folder: string, source: ChatCommand['source']): ChatCommand[] =>
    skillsIn(join(folder, 'skills'), budget, CLAUDE_SKILL_LEVELS, false).map(found => ({ ...found, source }))
  const commands = (folder: string, source: ChatCommand['source']): ChatCommand[] =>
    commandsIn(join(folder, 'commands'), budget).map(found => ({ ...found, source }))

  const list = firstOfEachName([
    ...skills(config, 'skill'),
    ...folders.flatMap(folder => skills(join(folder, '.claude'), 'project')),
    ...commands(config, 'command'),
    ...folders.flatMap(folder => commands(join(folder, '.claude'), 'project')),
    ...claudePluginCommands(config, budget),
    ...claudeBuiltins(),
  ])
  const usage = claudeSkillUsage(dirs)
  for (const command of list) {
    const uses = usage.get(command.name)
    if (uses !== undefined) command.uses = uses
  }
  return list
}

function codexCommands(dirs: CommandFolders, folders: readonly string[]): ChatCommand[] {
  const budget: SearchBudget = { folders: MAX_FOLDERS }
  const own = join(dirs.codexHome(), 'skills')
  const roots = [
    ...folders.flatMap(folder => [join(folder, '.agents', 'skills'), join(folder, '.codex', 'skills')]),
    join(dirs.home, '.agents', 'skills'),
    own,
    join(own, '.system'),
  ]
  const skills = roots
    .flatMap(root => skillsIn(root, budget, CODEX_SKILL_LEVELS, true))
    .filter(skill => skill.description !== '')
    .map((skill): ChatCommand => ({ ...skill, source: 'skill', trigger: '$' }))
  return firstOfEachName([...codexBuiltins(), ...skills])
}

/** What the user made hides what comes after it: a project's command of the same name, or a built-in. */
function firstOfEachName(commands: readonly ChatCommand[]): ChatCommand[] {
  const seen = new Set<string>()
  return commands.filter(({ trigger = '/', name }) => {
    const key = trigger + name
    if (seen.has(key)) return false
    seen.add(key)
    return true
  })
}
