import { join } from 'node:path'
import { CONVERSATION_ID } from '../../../shared/conversation-ids'
import { readdirSync, statSync } from '../../disk/answering'

/** Antigravity's data folder. */
export function agyDataDir(env: NodeJS.ProcessEnv, home: string): string {
  return env['ANTIGRAVITY_APP_DATA_DIR'] || join(home, '.gemini', 'antigravity-cli')
}

/** The file in which Antigravity keeps a conversation, step by step. */
export function agyLedger(dataDir: string, id: string): string {
  return join(dataDir, 'brain', id, '.system_generated', 'logs', 'transcript_full.jsonl')
}

/** The ids of all conversations, in lower case; null when one of their folders cannot be read. */
export function agyConversations(dataDir: string): ReadonlySet<string> | null {
  try {
    const ids = readdirSync(join(dataDir, 'brain')).filter(name => CONVERSATION_ID.test(name))
    const isKept = (id: string) => statSync(agyLedger(dataDir, id), { throwIfNoEntry: false })?.isFile()
    return new Set(ids.filter(isKept).map(id => id.toLowerCase()))
  } catch {
    return null
  }
}
