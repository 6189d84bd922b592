import { join, resolve } from 'node:path'

/** OpenCode's store; null when it is told to keep nothing on disk. */
export function opencodeDatabasePath(env: NodeJS.ProcessEnv, home: string): string | null {
  const database = env['OPENCODE_DB']
  if (database === ':memory:') return null
  const dataFolder = join(env['XDG_DATA_HOME'] || join(home, '.local', 'share'), 'opencode')
  return resolve(dataFolder, database || 'opencode.db')
}
