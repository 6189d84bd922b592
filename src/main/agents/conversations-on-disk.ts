import { type Dirent, readdirSync, type Stats, statSync } from 'node:fs'
import { join } from 'node:path'
import { agyLedger } from '../transcript/locate'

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
  try {
    return statSync(agyLedger(dataDir, id)).isFile()
  } catch (error) {
    return isMissing(error) && entriesOf(join(dataDir, 'brain')) !== null ? false : null
  }
}

/** The names of all files in a folder and down to `depth` levels below it. */
function fileNames(folder: string, depth: number): { names: string[]; complete: boolean } {
  const entries = entriesOf(folder)
  if (!entries) return { names: [], complete: false }
  const names: string[] = []
  let complete = true
  for (const entry of entries) {
    const path = join(folder, entry.name)
    const target = entry.isSymbolicLink() ? targetOf(path) : entry
    if (!target) {
      complete = false
    } else if (target.isFile()) {
      names.push(entry.name)
    } else if (target.isDirectory() && depth > 0) {
      const below = fileNames(path, depth - 1)
      for (const name of below.names) names.push(name)
      complete &&= below.complete
    }
  }
  return { names, complete }
}

/** What a link leads to; null when that is not there now, as on a drive that isn't mounted. */
function targetOf(link: string): Stats | null {
  try {
    return statSync(link)
  } catch {
    return null
  }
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
