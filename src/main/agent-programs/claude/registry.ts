import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { existsSync, readdirSync } from '../../disk/answering'
import type { JsonRecord } from '../../disk/json-record'
import { readRecordFile } from '../../disk/regular-file'
import type { OwnState } from '../agent-program'
import type { RunningProcess } from '../processes/agent-processes'
import { isAlive } from '../processes/process-table'
import { claudeConfigDir, locateClaude } from './files'

const MAX_ENTRY_BYTES = 64 * 1024
/** The process table tells times in whole seconds, and a clock that was set may shift them by one. */
const SAME_START_MS = 2_000

/** Since then, the cursor stands in the input box whether or not the person has turned to it. */
const FOCUS_FREE = '2.1.150'

const OWN_STATES: Readonly<Record<string, OwnState['state']>> = { busy: 'working', waiting: 'waiting' }

/** A running Claude Code and the conversation that it shows. */
export interface ClaudeProcess {
  pid: number
  sessionId: string
  startedAt: number
  /** Where it was started. */
  cwd: string | null
}

/**
 * The files in which every running Claude Code tells about itself. Two changes can have the same time, so they are read
 * anew each time.
 */
export class ClaudeRegistry {
  private known: ReadonlyMap<number, ClaudeProcess | null> = new Map()

  constructor(
    private readonly folder: () => string,
    private readonly isRunning: (pid: number) => boolean = isAlive,
  ) {}

  /** Those that run. One that was killed leaves its file. */
  read(): ClaudeProcess[] {
    const folder = this.folder()
    const pids = processIds(folder) ?? [...this.known.keys()]
    this.known = new Map(pids.filter(this.isRunning).map(pid => [pid, this.readProcess(folder, pid)]))
    return [...this.known.values()].flatMap(process => process ?? [])
  }

  /** One whose file is being written is as it was. */
  private readProcess(folder: string, pid: number): ClaudeProcess | null {
    const record = readRecordFile(join(folder, `${pid}.json`), MAX_ENTRY_BYTES)
    if (!record) return this.known.get(pid) ?? null
    return namesConversation(record, dirname(folder)) ? processIn(record) : null
  }
}

function processIds(folder: string): number[] | null {
  try {
    return readdirSync(folder).flatMap(name => (/^\d+\.json$/.test(name) ? Number.parseInt(name, 10) : []))
  } catch {
    return null
  }
}

/**
 * Versions 2.1.75 to 2.1.85 may tell an id that no conversation ever gets, such as when they were started to go on with one. Later
 * ones also tell what they do, and are right before a conversation has a file.
 */
function namesConversation({ sessionId, status, cwd }: JsonRecord, configDir: string): boolean {
  if (typeof status === 'string' || typeof sessionId !== 'string') return true
  return locateClaude(configDir, sessionId, typeof cwd === 'string' ? cwd : undefined).length > 0
}

/** Null for one that runs without a person, and for a file that says nothing. */
function processIn({
  kind = 'interactive',
  pid,
  sessionId,
  startedAt,
  cwd,
}: JsonRecord): ClaudeProcess | null {
  if (kind !== 'interactive' || typeof pid !== 'number' || typeof sessionId !== 'string') return null
  if (sessionId === '') return null
  return {
    pid,
    sessionId,
    startedAt: typeof startedAt === 'number' ? startedAt : 0,
    cwd: typeof cwd === 'string' ? cwd : null,
  }
}

/** Whether a file tells of this process, and not of one that was killed and had its number before. */
export function tellsOf(toldStart: unknown, process: Pick<RunningProcess, 'startedAt'>): boolean {
  return typeof toldStart !== 'number' || toldStart === 0 || process.startedAt <= toldStart + SAME_START_MS
}

/** The conversation that a running Claude Code shows, when it says so. */
export function claudeConversationOf(process: RunningProcess): string | null {
  const record = readOwnRecord(process) ?? {}
  const { sessionId, startedAt } = record
  const isKnown = typeof sessionId === 'string' && tellsOf(startedAt, process)
  return isKnown && namesConversation(record, configDir()) ? sessionId : null
}

/** What a running Claude Code says that it does: null when it says nothing, undefined while its file is written. */
export function claudeStateOf(process: RunningProcess): OwnState | null | undefined {
  const record = readOwnRecord(process)
  if (!record) return existsSync(ownFile(process)) ? undefined : null
  const { startedAt, status, statusUpdatedAt } = record
  if (typeof status !== 'string' || !tellsOf(startedAt, process)) return null
  const since = typeof statusUpdatedAt === 'number' ? statusUpdatedAt : 0
  return { state: OWN_STATES[status] ?? 'idle', since }
}

/** Null for older ones, which don't say. */
export function claudeVersionOf(process: RunningProcess): string | null {
  const { version, startedAt } = readOwnRecord(process) ?? {}
  return typeof version === 'string' && tellsOf(startedAt, process) ? version : null
}

/** Before version 2.1.150. The oldest don't say which they are. */
export function isFormerClaude(process: RunningProcess): boolean {
  const record = readOwnRecord(process)
  if (!record || !tellsOf(record.startedAt, process)) return false
  const { version } = record
  return typeof version !== 'string' || version.localeCompare(FOCUS_FREE, undefined, { numeric: true }) < 0
}

function readOwnRecord(process: RunningProcess): JsonRecord | null {
  return readRecordFile(ownFile(process), MAX_ENTRY_BYTES)
}

const configDir = () => claudeConfigDir(process.env, homedir())

const ownFile = ({ pid }: RunningProcess) => join(configDir(), 'sessions', `${pid}.json`)
