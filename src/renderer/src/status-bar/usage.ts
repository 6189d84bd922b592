const HOUR_MS = 3_600_000
const MINUTE_MS = 60_000

/** When a limit starts anew. `resetsAt` is in seconds since the epoch. */
export function formatReset(resetsAt: number | null, now = Date.now()): string {
  if (!resetsAt) return 'reset time unknown'
  const left = resetsAt * 1000 - now
  if (left <= 0) return 'resetting now'
  const hours = Math.floor(left / HOUR_MS)
  const minutes = Math.floor((left % HOUR_MS) / MINUTE_MS)
  if (hours >= 24) return `resets in ${Math.floor(hours / 24)}d ${hours % 24}h`
  return hours > 0 ? `resets in ${hours}h ${minutes}m` : `resets in ${minutes}m`
}

const NEARLY_ALL_PERCENT = 95

type UsageLevel = 'reached' | 'near' | 'fine'

/** Without a threshold, only a limit that is as good as reached stands out. */
export function usageLevel(usedPercent: number, threshold: number): UsageLevel {
  if (usedPercent >= NEARLY_ALL_PERCENT) return 'reached'
  return threshold > 0 && usedPercent >= threshold ? 'near' : 'fine'
}
