import { join, resolve } from 'node:path'

export type Environment = Readonly<Record<string, string | undefined>>

/** Where Claude Code keeps its settings, conversations and the list of its running processes. */
export function claudeConfigDir(env: Environment, home: string): string {
  return env['CLAUDE_CONFIG_DIR'] || join(home, '.claude')
}

export function codexHome(env: Environment, home: string): string {
  return env['CODEX_HOME'] || join(home, '.codex')
}

export function agyDataDir(env: Environment, home: string): string {
  return env['ANTIGRAVITY_APP_DATA_DIR'] || join(home, '.gemini', 'antigravity-cli')
}

/** Null when OpenCode is told to keep nothing on disk. */
export function opencodeDatabasePath(env: Environment, home: string): string | null {
  const database = env['OPENCODE_DB']
  if (database === ':memory:') return null
  const dataFolder = join(env['XDG_DATA_HOME'] || join(home, '.local', 'share'), 'opencode')
  return resolve(dataFolder, database || 'opencode.db')
}
