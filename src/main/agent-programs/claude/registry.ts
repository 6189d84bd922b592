import { readdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { readRecordFile } from '../../disk/regular-file'
import { claudeConfigDir } from './files'

const MAX_ENTRY_BYTES = 64 * 1024

/** A running Claude Code and the conversation that it shows. */
export interface ClaudeProcess {
  pid: number
  sessionId: string
  startedAt: number
  /** Where it was started. */
  cwd: string | null
}

/** The files in which every running Claude Code tells about itself. One is read again only when it was written. */
export class ClaudeRegistry {
  private files = new Map<string, { writtenAt: number; entry: ClaudeProcess | null }>()

  constructor(private readonly folder: () => string) {}

  read(): ClaudeProcess[] {
    const folder = this.folder()
    const names = processFiles(folder)
    if (names) this.files = new Map(names.flatMap(name => this.look(folder, name)))
    return [...this.files.values()].flatMap(({ entry }) => entry ?? [])
  }

  private look(folder: string, name: string) {
    const known = this.files.get(name)
    const file = join(folder, name)
    const writtenAt = writeTime(file)
    if (writtenAt === null || writtenAt === known?.writtenAt) return known ? [[name, known] as const] : []
    return [[name, { writtenAt, entry: readEntry(file) }] as const]
  }
}

function processFiles(folder: string): string[] | null {
  try {
    return readdirSync(folder).filter(name => /^\d+\.json$/.test(name))
  } catch {
    return null
  }
}

function writeTime(file: string): number | null {
  try {
    return statSync(file).mtimeMs
  } catch {
    return null
  }
}

/** The conversation that a running Claude Code shows, when it says so. */
export function claudeConversationOf(pid: number): string | null {
  const file = join(claudeConfigDir(process.env, homedir()), 'sessions', `${pid}.json`)
  const { sessionId } = readRecordFile(file, MAX_ENTRY_BYTES) ?? {}
  return typeof sessionId === 'string' ? sessionId : null
}

/** Null for one that runs without a person, and for a file that says nothing. */
function readEntry(file: string): ClaudeProcess | null {
  const { kind = 'interactive', pid, sessionId, startedAt, cwd } = readRecordFile(file, MAX_ENTRY_BYTES) ?? {}
  if (kind !== 'interactive' || typeof pid !== 'number' || typeof sessionId !== 'string') return null
  if (sessionId === '') return null
  return {
    pid,
    sessionId,
    startedAt: typeof startedAt === 'number' ? startedAt : 0,
    cwd: typeof cwd === 'string' ? cwd : null,
  }
}
