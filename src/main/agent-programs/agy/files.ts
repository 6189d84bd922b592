import { statSync } from 'node:fs'
import { join } from 'node:path'
import { isFolder } from '../../disk/paths'

/** Antigravity's data folder. */
export function agyDataDir(env: NodeJS.ProcessEnv, home: string): string {
  return env['ANTIGRAVITY_APP_DATA_DIR'] || join(home, '.gemini', 'antigravity-cli')
}

/** The file in which Antigravity keeps a conversation, step by step. */
export function agyLedger(dataDir: string, id: string): string {
  return join(dataDir, 'brain', id, '.system_generated', 'logs', 'transcript_full.jsonl')
}

/** Null when the folder of the conversations cannot be read. */
export function agyConversationExists(dataDir: string, id: string): boolean | null {
  if (!/^[0-9a-f-]{36}$/i.test(id)) return false
  try {
    return statSync(agyLedger(dataDir, id)).isFile()
  } catch (error) {
    return isMissing(error) && isFolder(join(dataDir, 'brain')) ? false : null
  }
}

function isMissing(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}
