/*
 * Builds the list of commands that can start a message to an agent and keeps it for a while. A
 * call picks the agent's function from a table, hands it the project folders from the working
 * folder upwards, and caches the promise by agent and working folder. Each listing runs its
 * searches one after another on one shared budget, then drops repeated names. The order of
 * gathering therefore decides which of two equal names stays, and which folders are still searched
 * when the budget runs short.
 */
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
export type ChatCommandLister = (agent: ListedAgent, cwd?: string) => Promise<readonly ChatCommand[]>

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
  const list = async (agent: ListedAgent, cwd?: string) =>
    LISTS[agent](dirs, cwd ? await ancestorsToRepoRoot(cwd, dirs.home) : [])
  const cache = new Map<string, { at: number; commands: Promise<readonly ChatCommand[]> }>()
  return (agent, cwd) => {
    const key = `${agent}\0${cwd ?? ''}`
    // Each call clears out all expired lists, not just its own, so that folders nobody asks for
    // again don't pile up. An age of exactly 30,000 ms counts as expired.
    for (const [old, { at }] of cache) if (Date.now() - at >= CACHE_MS) cache.delete(old)
    const known = cache.get(key)
    if (known) return known.commands

    const commands = list(agent, cwd)
    // The promise is stored before it settles, so calls that come during a search share it; the
    // age counts from the start of the search.
    cache.set(key, { at: Date.now(), commands })
    return commands
  }
}

async function claudeCommands(dirs: CommandFolders, folders: readonly string[]): Promise<ChatCommand[]> {
  const budget: SearchBudget = { folders: MAX_FOLDERS }
  const config = dirs.claudeConfigDir()
  const found: ChatCommand[] = []
  const addSkills = async (folder: string, source: ChatCommand['source']) => {
    const skills = await skillsIn(join(folder, 'skills'), budget, CLAUDE_SKILL_LEVELS, false)
    found.push(...skills.map(skill => ({ ...skill, source })))
  }
  const addCommands = async (folder: string, source: ChatCommand['source']) => {
    const commands = await commandsIn(join(folder, 'commands'), budget)
    found.push(...commands.map(command => ({ ...command, source })))
  }
  // These searches must not run at once: they push to the same `found`, and its order would then
  // depend on how fast the disk answers.
  await addSkills(config, 'skill')
  for (const folder of folders) await addSkills(join(folder, '.claude'), 'project')
  await addCommands(config, 'command')
  for (const folder of folders) await addCommands(join(folder, '.claude'), 'project')
  found.push(...(await claudePluginCommands(config, budget)))

  const list = firstOfEachName([...found, ...claudeBuiltins()])
  const usage = claudeSkillUsage(dirs)
  for (const command of list) {
    const uses = usage.get(command.name)
    if (uses !== undefined) command.uses = uses
  }
  return list
}

async function codexCommands(dirs: CommandFolders, folders: readonly string[]): Promise<ChatCommand[]> {
  const budget: SearchBudget = { folders: MAX_FOLDERS }
  const own = join(dirs.codexHome(), 'skills')
  // Project folders come first, nearest first. `.system` needs a root of its own because
  // `skillsIn` passes over entries that begin with a dot.
  const roots = [
    ...folders.flatMap(folder => [join(folder, '.agents', 'skills'), join(folder, '.codex', 'skills')]),
    join(dirs.home, '.agents', 'skills'),
    own,
    join(own, '.system'),
  ]
  const found: ChatCommand[] = []
  for (const root of roots) {
    for (const skill of await skillsIn(root, budget, CODEX_SKILL_LEVELS, true)) {
      // Dropped before names are compared, so a skill without a description can't hide a later one
      // of the same name.
      if (skill.description !== '') found.push({ ...skill, source: 'skill', trigger: '$' })
    }
  }
  return firstOfEachName([...codexBuiltins(), ...found])
}

/** What the user made hides what comes after it: a project's command of the same name, or a built-in. */
function firstOfEachName(commands: readonly ChatCommand[]): ChatCommand[] {
  const seen = new Set<string>()
  return commands.filter(({ trigger = '/', name }) => {
    // A built-in "/review" and a skill "$review" have different keys, so both stay.
    const key = trigger + name
    if (seen.has(key)) return false
    seen.add(key)
    return true
  })
}
