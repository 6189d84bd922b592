import { open, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { UsageSnapshot } from '../../shared/usage'
import { asRecord, isRecord, type JsonRecord, textOf } from '../disk/json-record'
import { toWindow, WEEK_MINUTES } from './usage-window'

const ROLLOUT_TAIL_BYTES = 512 * 1024
const ROLLOUT_MAX_AGE_MS = 7 * 24 * 60 * 60_000
/** Years, months and days. */
const FOLDER_DEPTH = 3

type CodexUsage = Omit<NonNullable<UsageSnapshot['codex']>, 'updatedAt'>

interface Rollout {
  path: string
  modified: number
}

/**
 * What the conversation that Codex wrote to last says of its limits. A resumed conversation goes on in its old file, so
 * the names don't tell which one that is. Fails when the signal comes first.
 */
export async function readCodexUsage(
  sessionsFolder: string,
  now: number,
  signal: AbortSignal,
): Promise<CodexUsage | null> {
  const rollout = await latestRollout(sessionsFolder, FOLDER_DEPTH, signal)
  if (!rollout || now - rollout.modified > ROLLOUT_MAX_AGE_MS) return null
  return parseCodexUsage(await readTail(rollout.path))
}

async function latestRollout(folder: string, depth: number, signal: AbortSignal): Promise<Rollout | null> {
  let latest: Rollout | null = null
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    signal.throwIfAborted()
    const path = join(folder, entry.name)
    const rollout = /^rollout-.*\.jsonl$/.test(entry.name)
      ? await rolloutAt(path)
      : depth > 0 && !entry.isFile()
        ? await latestRollout(path, depth - 1, signal)
        : null
    if (rollout && rollout.modified > (latest?.modified ?? 0)) latest = rollout
  }
  return latest
}

async function rolloutAt(path: string): Promise<Rollout | null> {
  const status = await stat(path).catch(() => null)
  return status?.isFile() ? { path, modified: status.mtimeMs } : null
}

async function readTail(path: string): Promise<string> {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const length = Math.min(size, ROLLOUT_TAIL_BYTES)
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length)
    return buffer.toString('utf8', 0, bytesRead)
  } finally {
    await file.close()
  }
}

/** Reads the last lines of a conversation; null when they don't tell. */
export function parseCodexUsage(text: string): CodexUsage | null {
  for (const line of text.split('\n').reverse()) {
    const limits = line.includes('"rate_limits":') && rateLimitsIn(line)
    if (!limits) continue
    const weekly = pickWeeklyWindow(limits)
    const planType = textOf(limits['plan_type'])
    return weekly && { weekly, ...(planType && { planType }) }
  }
  return null
}

/** Null as well for a line that is cut off or still being written. */
function rateLimitsIn(line: string): JsonRecord | null {
  let limits: JsonRecord | null = null
  try {
    JSON.parse(line, (key, value) => {
      if (key === 'rate_limits' && isRecord(value)) limits = value
      return value
    })
  } catch {
    return null
  }
  return limits
}

/** The limit of a week, or else the longest. */
function pickWeeklyWindow({ primary, secondary }: JsonRecord): CodexUsage['weekly'] | null {
  const minutesOf = (limit: JsonRecord) => Number(limit['window_minutes'] ?? 0)
  const limits = [primary, secondary]
    .map(asRecord)
    .filter(limit => typeof limit['used_percent'] === 'number')
    .sort((one, other) => minutesOf(other) - minutesOf(one))
  const weekly = limits.find(limit => minutesOf(limit) === WEEK_MINUTES) ?? limits[0]
  if (!weekly) return null
  return (
    toWindow(weekly['used_percent'], weekly['resets_at'], minutesOf(weekly) || WEEK_MINUTES, '7d') ?? null
  )
}
