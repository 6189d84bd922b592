import type { AppUsage, AppUsageWindow, UsageSnapshot, UsageWindow } from '../../shared/usage'
import { isoTime } from './iso-time'

/** The usage as the phone, agents and scripts are told it. */
export function appUsageForPhone({ claude, codex }: UsageSnapshot): AppUsage {
  return {
    ...(claude && {
      claude: {
        ...(claude.fiveHour && { fiveHour: appWindow(claude.fiveHour) }),
        ...(claude.sevenDay && { sevenDay: appWindow(claude.sevenDay) }),
        updatedAt: claude.updatedAt,
      },
    }),
    ...(codex && { codex: { weekly: appWindow(codex.weekly), updatedAt: codex.updatedAt } }),
  }
}

function appWindow({ usedPercent, resetsAt }: UsageWindow): AppUsageWindow {
  return { usedPercent, resetsAt: resetsAt ? isoTime(resetsAt * 1000) : null }
}
