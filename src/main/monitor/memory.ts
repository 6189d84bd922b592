import { freemem, totalmem } from 'node:os'
import type { SystemInfo } from '../../shared/system-info'
import { runProgram } from '../login-shell/run-command'

const TIME_LIMIT_MS = 2_000
const BYTES_PER_GB = 1024 ** 3

export async function readMemory(): Promise<SystemInfo['memory']> {
  const total = totalmem()
  const free = (await readMacFreeMemory()) ?? freemem()
  const inGB = (bytes: number) => (bytes / BYTES_PER_GB).toFixed(1)
  return {
    totalGB: inGB(total),
    usedGB: inGB(total - free),
    freeGB: inGB(free),
    usagePercent: Math.round(((total - free) / total) * 100),
  }
}

/** Null on other systems, whose free memory counts what merely keeps files at hand. */
async function readMacFreeMemory(): Promise<number | null> {
  try {
    const { stdout } = await runProgram('vm_stat', [], { signal: AbortSignal.timeout(TIME_LIMIT_MS) })
    return parseFreeMemory(stdout)
  } catch {
    return null
  }
}

/** Reads what `vm_stat` prints: the bytes that programs can have at once, as the Activity Monitor of macOS reckons. */
export function parseFreeMemory(text: string): number | null {
  const numberAfter = (words: string) => Number(new RegExp(`${words}:? +(\\d+)`).exec(text)?.[1])
  const pages = ['Pages free', 'File-backed pages', 'Pages purgeable'].map(numberAfter)
  const bytes = pages.reduce((sum, count) => sum + count, 0) * numberAfter('page size of')
  return Number.isNaN(bytes) ? null : bytes
}
