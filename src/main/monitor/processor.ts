/*
 * Compares two readings of the cores' time counters to tell how busy each core and the whole
 * processor were in between. While it waits for the second reading, it asks macOS how many cores
 * are of which kind. Readings that can't be compared count as idle, and an unknown split just
 * leaves the summary shorter.
 */
import { type CpuInfo, cpus } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import type { CpuShares, SystemInfo } from '../../shared/system-info'
import { runProgram } from '../login-shell/run-command'

/** How long the processor is watched. */
const CPU_SAMPLE_MS = 500
const PERF_LEVELS_TIME_LIMIT_MS = 2_000

interface CpuUsage extends CpuShares {
  perCore: number[]
}

/** Logical cores of Apple's two kinds. */
interface PerfLevels {
  performance: number
  efficiency: number
}

const IDLE: CpuShares = { user: 0, sys: 0, idle: 100, total: 0 }

export async function readProcessor(): Promise<SystemInfo['cpu']> {
  const before = cpus()
  // Both run side by side. If `sysctl` takes longer than the sample, the readings lie further
  // apart, which does no harm, since shares are taken of the time that was counted.
  const [levels] = await Promise.all([readPerfLevels(), wait(CPU_SAMPLE_MS)])
  const after = cpus()
  const { perCore, ...usage } = cpuUsageBetween(before, after) ?? { ...IDLE, perCore: [] }
  const count = after.length || before.length
  return {
    model: before[0]?.model || 'Unknown',
    count,
    usage,
    perCore,
    coreSummary: describeCores(count, levels),
  }
}

/** How busy the processor was between two readings of its cores; null when they can't be compared. */
export function cpuUsageBetween(
  before: readonly Pick<CpuInfo, 'times'>[],
  after: readonly Pick<CpuInfo, 'times'>[],
): CpuUsage | null {
  // Cores are paired by their index, which means nothing once their number has changed.
  if (before.length === 0 || before.length !== after.length) return null
  const sum = { user: 0, sys: 0, idle: 0 }
  const perCore = after.map(({ times }, index) => {
    const since = before[index]!.times
    // Counters only matter as differences, and one that went backwards counts as 0. A core with
    // 100 ms more of user, 50 of sys and 350 of idle was 30% busy.
    const user = Math.max(0, times.user + times.nice - since.user - since.nice)
    const sys = Math.max(0, times.sys + times.irq - since.sys - since.irq)
    const idle = Math.max(0, times.idle - since.idle)
    sum.user += user
    sum.sys += sys
    sum.idle += idle
    return percent(user + sys, user + sys + idle)
  })
  const all = sum.user + sum.sys + sum.idle
  // No counter moved. The division would give 0 for idle as well, so the fixed idle shares are
  // used.
  if (all === 0) return { ...IDLE, perCore }
  return {
    user: percent(sum.user, all),
    sys: percent(sum.sys, all),
    idle: percent(sum.idle, all),
    total: percent(sum.user + sum.sys, all),
    perCore,
  }
}

/** With one decimal. */
const percent = (part: number, whole: number) => (whole === 0 ? 0 : Math.round((part / whole) * 1000) / 10)

/** Null where all cores are alike, as on other machines than Apple's own. */
async function readPerfLevels(): Promise<PerfLevels | null> {
  try {
    const { stdout } = await runProgram(
      'sysctl',
      ['-n', 'hw.perflevel0.logicalcpu', 'hw.perflevel1.logicalcpu'],
      { signal: AbortSignal.timeout(PERF_LEVELS_TIME_LIMIT_MS) },
    )
    return parsePerfLevels(stdout)
  } catch {
    return null
  }
}

export function parsePerfLevels(text: string): PerfLevels | null {
  const lines = text.trim().split('\n')
  // Exactly two bare numbers are accepted, so "8\n4" gives 8 and 4, while a single line or an
  // error text gives null.
  if (lines.length !== 2 || !lines.every(line => /^\s*\d+\s*$/.test(line))) return null
  const [performance, efficiency] = lines.map(Number)
  return performance! > 0 ? { performance: performance!, efficiency: efficiency! } : null
}

export function describeCores(count: number, levels: PerfLevels | null): string {
  const cores = `${count} cores`
  // The split is shown only if it accounts for every core: 12 with 8 and 4 gives "12 cores (8 P +
  // 4 E)", but 10 with the same levels gives "10 cores".
  if (!levels || levels.performance + levels.efficiency !== count) return cores
  const { performance, efficiency } = levels
  return `${cores} (${performance} P${efficiency > 0 ? ` + ${efficiency} E` : ''})`
}
