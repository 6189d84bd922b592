import type { LoopSession } from '../../../../shared/schedule/loops'

const SECOND_MS = 1000
const MINUTE_S = 60
const HOUR_S = 60 * MINUTE_S
const DAY_S = 24 * HOUR_S

const wholeSeconds = (ms: number) => Math.max(0, Math.floor(ms / SECOND_MS))

/** "42s ago", "5m ago"; "—" when it never was. */
export function formatRelativeTime(at: number | null | undefined, now = Date.now()): string {
  if (!at) return '—'
  const seconds = wholeSeconds(now - at)
  if (seconds < 10) return 'just now'
  if (seconds < MINUTE_S) return `${seconds}s ago`
  if (seconds < HOUR_S) return `${Math.floor(seconds / MINUTE_S)}m ago`
  if (seconds < DAY_S) return `${Math.floor(seconds / HOUR_S)}h ago`
  return `${Math.floor(seconds / DAY_S)}d ago`
}

/** The two largest units: "45s", "12m 5s", "3h 7m", "2d 4h". */
export function formatDuration(ms: number): string {
  const seconds = wholeSeconds(ms)
  if (seconds < MINUTE_S) return `${seconds}s`
  if (seconds < HOUR_S) return `${Math.floor(seconds / MINUTE_S)}m ${seconds % MINUTE_S}s`
  const minutes = Math.floor(seconds / MINUTE_S)
  if (seconds < DAY_S) return `${Math.floor(seconds / HOUR_S)}h ${minutes % 60}m`
  return `${Math.floor(seconds / DAY_S)}d ${Math.floor(seconds / HOUR_S) % 24}h`
}

/** "09:05:07" */
export function formatClock(at: number): string {
  const time = new Date(at)
  const parts = [time.getHours(), time.getMinutes(), time.getSeconds()]
  return parts.map(part => String(part).padStart(2, '0')).join(':')
}

/** How long the rounds took, from one to the next; null when there were fewer than two. */
export function intervalStats(
  rounds: LoopSession['recentLoops'],
): { average: number; min: number; max: number } | null {
  const gaps = rounds.slice(1).map(({ at }, index) => at - rounds[index]!.at)
  if (gaps.length === 0) return null
  const sum = gaps.reduce((total, gap) => total + gap, 0)
  return { average: sum / gaps.length, min: Math.min(...gaps), max: Math.max(...gaps) }
}
