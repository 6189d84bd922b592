/*
 * Reads Claude Code's own JSON files for two things a listing needs: the commands of the plugins
 * that are switched on, and how often each name was run. For the first, two files are joined by
 * plugin id, the settings for the switch and the list of installs for the folder, and that folder
 * is then searched on the caller's budget. The second reads a single record and depends on nothing
 * from the first.
 */
import { join, resolve } from 'node:path'
import type { ChatCommand } from '../../../shared/conversation/chat-command'
import { asRecord, isRecord } from '../../disk/json-record'
import { readRecordFile } from '../../disk/regular-file'
import { commandsIn, type FoundCommand, type SearchBudget, skillsIn } from './search'

/** The largest of Claude Code's settings files that is read. */
const MAX_CLAUDE_CONFIG_BYTES = 16 * 1024 * 1024

/** What the plugins bring that the person switched on in Claude Code. */
export async function claudePluginCommands(config: string, budget: SearchBudget): Promise<ChatCommand[]> {
  const settings = readRecordFile(join(config, 'settings.json'), MAX_CLAUDE_CONFIG_BYTES)
  const installed = readRecordFile(join(config, 'plugins', 'installed_plugins.json'), MAX_CLAUDE_CONFIG_BYTES)
  const installs = asRecord(installed?.plugins)

  const found: ChatCommand[] = []
  for (const [id, enabled] of Object.entries(asRecord(settings?.enabledPlugins))) {
    // Only the boolean `true` switches a plugin on, not the text "true". `Object.hasOwn` keeps an
    // id such as "constructor" from reaching an inherited member.
    const list = enabled === true && Object.hasOwn(installs, id) ? installs[id] : undefined
    const path = Array.isArray(list) ? asRecord(list[0]).installPath : undefined
    if (typeof path !== 'string' || path === '') continue
    // The id "tools@market" gives "tools", so the plugin's command "go" is listed as "tools:go".
    const plugin = id.split('@', 1)[0]
    const add = (commands: readonly FoundCommand[], source: ChatCommand['source']) =>
      found.push(...commands.map(command => ({ ...command, name: `${plugin}:${command.name}`, source })))
    add(await skillsIn(join(path, 'skills'), budget, 1, false), 'skill')
    add(await commandsIn(join(path, 'commands'), budget), 'command')
  }
  return found
}

/** How often Claude Code ran each skill and command. */
export function claudeSkillUsage(dirs: { home: string; claudeConfigDir(): string }): Map<string, number> {
  const config = resolve(dirs.claudeConfigDir())
  // For the default folder the record lies beside `.claude`, in the home folder; a folder set
  // elsewhere holds its own.
  const folder = config === resolve(dirs.home, '.claude') ? dirs.home : config
  const record = readRecordFile(join(folder, '.claude.json'), MAX_CLAUDE_CONFIG_BYTES)
  const counts = new Map<string, number>()
  for (const [name, usage] of Object.entries(asRecord(record?.skillUsage))) {
    const count = isRecord(usage) ? usage.usageCount : undefined
    if (typeof count === 'number' && Number.isFinite(count) && count > 0) counts.set(name, count)
  }
  return counts
}
