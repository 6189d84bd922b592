import { join, resolve } from 'node:path'
import type { ChatCommand } from '../../../shared/conversation/chat-command'
import { asRecord, isRecord } from '../../disk/json-record'
import { readRecordFile } from '../../disk/regular-file'
import { commandsIn, type SearchBudget, skillsIn } from './search'

/** The largest of Claude Code's settings files that is read. */
const MAX_CLAUDE_CONFIG_BYTES = 16 * 1024 * 1024

/** What the plugins bring that the person switched on in Claude Code. */
export function claudePluginCommands(config: string, budget: SearchBudget): ChatCommand[] {
  const settings = readRecordFile(join(config, 'settings.json'), MAX_CLAUDE_CONFIG_BYTES)
  const installed = readRecordFile(join(config, 'plugins', 'installed_plugins.json'), MAX_CLAUDE_CONFIG_BYTES)
  const installs = asRecord(installed?.plugins)

  return Object.entries(asRecord(settings?.enabledPlugins)).flatMap(([id, enabled]): ChatCommand[] => {
    if (enabled !== true) return []
    const list = Object.hasOwn(installs, id) ? installs[id] : undefined
    const path = Array.isArray(list) ? asRecord(list[0]).installPath : undefined
    if (typeof path !== 'string' || path === '') return []
    const plugin = id.split('@', 1)[0]
    const skills = skillsIn(join(path, 'skills'), budget, 1, false)
    const commands = commandsIn(join(path, 'commands'), budget)
    return [
      ...skills.map(skill => ({ ...skill, name: `${plugin}:${skill.name}`, source: 'skill' as const })),
      ...commands.map(command => ({
        ...command,
        name: `${plugin}:${command.name}`,
        source: 'command' as const,
      })),
    ]
  })
}

/** How often Claude Code ran each skill and command. */
export function claudeSkillUsage(dirs: { home: string; claudeConfigDir(): string }): Map<string, number> {
  const config = resolve(dirs.claudeConfigDir())
  const folder = config === resolve(dirs.home, '.claude') ? dirs.home : config
  const record = readRecordFile(join(folder, '.claude.json'), MAX_CLAUDE_CONFIG_BYTES)
  const counts = new Map<string, number>()
  for (const [name, usage] of Object.entries(asRecord(record?.skillUsage))) {
    const count = isRecord(usage) ? usage.usageCount : undefined
    if (typeof count === 'number' && Number.isFinite(count) && count > 0) counts.set(name, count)
  }
  return counts
}
