/*
 * Puts together one reading of the machine and of the sessions whenever it is asked, and keeps
 * nothing between two readings. The readers of the hardware run side by side; the counts of
 * sessions come from the store and from a callback given to the constructor.
 */
import { uptime } from 'node:os'
import type { SystemInfo } from '../../shared/system-info'
import { type RecordStore, storedWorkspaces } from '../records/store'
import { readBattery } from './battery'
import { readDisk } from './disk'
import { readMemory } from './memory'
import { readProcessor } from './processor'

/** How many agents are at work, and how many wait for the person. */
interface SessionActivity {
  working: number
  waiting: number
}

/** Reads the machine and what the sessions do, each time that somebody asks. */
export class SystemMonitor {
  constructor(
    private readonly store: RecordStore,
    private readonly sessionActivity: () => SessionActivity,
  ) {}

  async getSystemInfo(): Promise<SystemInfo> {
    // Takes as long as the slowest reader, not as all of them together. If one rejected, the whole
    // reading would fail.
    const [cpu, memory, disk, battery] = await Promise.all([
      readProcessor(),
      readMemory(),
      readDisk(),
      readBattery(),
    ])
    return {
      cpu,
      memory,
      disk,
      battery,
      uptime: { formatted: formatUptime(uptime()), seconds: uptime() },
      terminal: this.readSessions(),
    }
  }

  private readSessions(): SystemInfo['terminal'] {
    const workspaces = storedWorkspaces(this.store)
    const { working, waiting } = this.readActivity()
    // Sessions of worktrees count, but a workspace with a parent isn't counted as one of its own.
    return {
      activeSessionCount: workspaces.reduce((count, { sessions }) => count + sessions.length, 0),
      workspaceCount: workspaces.filter(({ parentWorkspaceId }) => !parentWorkspaceId).length,
      workingCount: working,
      waitingCount: waiting,
    }
  }

  /**
   * The callback may throw. Zeros then stand in, so that the rest of the reading isn't lost.
   */
  private readActivity(): SessionActivity {
    try {
      return this.sessionActivity()
    } catch (error) {
      console.error('[SystemMonitor] Failed to read session activity:', error)
      return { working: 0, waiting: 0 }
    }
  }
}

/**
 * 173,100 seconds are 2885 minutes or 48 hours, which gives `2d 0h 5m`. Parts of a minute are
 * dropped.
 */
export function formatUptime(seconds: number): string {
  const minutes = Math.floor(seconds / 60)
  const hours = Math.floor(minutes / 60)
  const days = Math.floor(hours / 24)
  return `${days > 0 ? `${days}d ` : ''}${hours % 24}h ${minutes % 60}m`
}
