import type { UsageLabel, UsageWindow } from '../../shared/usage'

export const WEEK_MINUTES = 10_080

/** One limit, as an agent's own file or payload gives it; undefined when it doesn't. */
export function toWindow(
  usedPercent: unknown,
  resetsAt: unknown,
  windowMinutes: number,
  label: UsageLabel,
): UsageWindow | undefined {
  if (typeof usedPercent !== 'number' || Number.isNaN(usedPercent)) return undefined
  return {
    usedPercent: Math.min(100, Math.max(0, usedPercent)),
    resetsAt: typeof resetsAt === 'number' ? resetsAt : null,
    windowMinutes,
    label,
  }
}
