const MINUTE_MS = 60_000
const HOUR = 60
const DAY = 24 * HOUR

/** How long it is until a moment, written as ISO 8601 has it; null when that can't be read. */
export function untilReset(iso: string | null | undefined, now = Date.now()): string | null {
  const ms = Date.parse(iso ?? '') - now
  if (Number.isNaN(ms)) return null
  if (ms <= 0) return 'resetting'
  const minutes = Math.round(ms / MINUTE_MS)
  const days = Math.floor(minutes / DAY)
  const hours = Math.floor((minutes % DAY) / HOUR)
  if (days > 0) return `in ${days}d ${hours}h`
  return hours > 0 ? `in ${hours}h ${minutes % HOUR}m` : `in ${minutes % HOUR}m`
}
