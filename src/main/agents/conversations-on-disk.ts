import { type Dirent, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'

/** The conversations an agent has on disk. */
export interface ConversationsOnDisk {
  ids: ReadonlySet<string>
  /** False when a folder could not be read: a conversation that is not listed may still exist. */
  complete: boolean
}

export function claudeConversations(configDir: string): ConversationsOnDisk {
  const { names, complete } = fileNames(join(configDir, 'projects'), 1)
  const transcripts = names.filter(name => name.endsWith('.jsonl'))
  return { ids: new Set(transcripts.map(name => name.slice(0, -'.jsonl'.length))), complete }
}

/** Codex may put "_" and more behind the id. */
const ROLLOUT_ID = /-(?=([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})(?:_.*)?\.jsonl$)/gi

/** Ids in lower case, from a folder for each year, month and day. */
export function codexConversations(codexHome: string): ConversationsOnDisk {
  const { names, complete } = fileNames(join(codexHome, 'sessions'), 3)
  const ids = names.flatMap(name => [...name.matchAll(ROLLOUT_ID)].map(match => match[1]!.toLowerCase()))
  return { ids: new Set(ids), complete }
}

/** Whether an Antigravity conversation has its ledger of steps; null when its folder cannot be read. */
export function agyConversationExists(dataDir: string, id: string): boolean | null {
  if (!/^[0-9a-f-]{36}$/i.test(id)) return false
  const conversations = join(dataDir, 'brain')
  const ledger = join(conversations, id, '.system_generated', 'logs', 'transcript_full.jsonl')
  try {
    return statSync(ledger).isFile()
  } catch (error) {
    return isMissing(error) && entriesOf(conversations) !== null ? false : null
  }
}

/** The names of all files in a folder and down to `depth` levels below it. */
function fileNames(folder: string, depth: number): { names: string[]; complete: boolean } {
  const entries = entriesOf(folder)
  if (!entries) return { names: [], complete: false }
  const names: string[] = []
  let complete = true
  for (const entry of entries) {
    if (entry.isFile()) {
      names.push(entry.name)
    } else if (entry.isDirectory() && depth > 0) {
      const below = fileNames(join(folder, entry.name), depth - 1)
      for (const name of below.names) names.push(name)
      complete &&= below.complete
    }
  }
  return { names, complete }
}

function entriesOf(folder: string): Dirent[] | null {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return null
  }
}

function isMissing(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}
