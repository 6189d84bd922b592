/*
 * Counts in local storage how often each command was chosen; whatever can't be read as such counts
 * counts as none.
 */
import { readStorage, writeStorage } from '../../ui/local-storage'
import type { CommandUsage } from './commands'

const USAGE_KEY = 'chat-command-usage'

export function readUsage(): CommandUsage {
  try {
    const stored: unknown = JSON.parse(readStorage(USAGE_KEY) ?? '{}')
    if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return {}
    // Drops single entries that are not finite numbers and keeps the rest.
    return Object.fromEntries(Object.entries(stored).filter(([, uses]) => Number.isFinite(uses)))
  } catch {
    return {}
  }
}

export function bumpUsage(name: string): void {
  const usage = readUsage()
  // A plain lookup of "constructor" would find the inherited function.
  const uses = Object.hasOwn(usage, name) ? usage[name]! : 0
  writeStorage(USAGE_KEY, JSON.stringify({ ...usage, [name]: uses + 1 }))
}
