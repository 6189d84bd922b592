/*
 * Runs `df`, turns its lines into bytes, picks the volume with the person's files and formats its
 * figures for display. A failed run and a listing without a usable volume both give dashes, so
 * callers of readDisk have nothing to catch.
 */
import { existsSync } from 'node:fs'
import type { SystemInfo } from '../../shared/system-info'
import { runProgram } from '../login-shell/run-command'

/** Where macOS keeps the person's files. Its "/" is a small volume of the system's own. */
const MAC_DATA_VOLUME = '/System/Volumes/Data'
const TIME_LIMIT_MS = 3_000
const KIB = 1024
const BYTES_PER_GB = 1_000_000_000

const UNKNOWN: SystemInfo['disk'] = { total: '-', used: '-', available: '-', usagePercent: '-' }

export async function readDisk(): Promise<SystemInfo['disk']> {
  try {
    const volumes = existsSync(MAC_DATA_VOLUME) ? [MAC_DATA_VOLUME, '/'] : ['/']
    const { stdout } = await runProgram('df', ['-kP', ...volumes], {
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    })
    return parseDiskUsage(stdout) ?? UNKNOWN
  } catch (error) {
    console.error('[SystemMonitor] Failed to get disk info:', error)
    return UNKNOWN
  }
}

/** Reads what `df -kP` prints; null when it lists no volume. */
export function parseDiskUsage(text: string): SystemInfo['disk'] | null {
  // Behind the header, -P keeps each volume on one line: the size in KiB is second, the available
  // space fourth. The mount point starts at the sixth field and is joined again, as it may contain
  // spaces.
  const volumes = text
    .split('\n')
    .slice(1)
    .map(line => line.trim().split(/\s+/))
    .filter(fields => fields.length >= 6)
    .map(fields => ({
      size: Number(fields[1]) * KIB,
      available: Number(fields[3]) * KIB,
      mountPoint: fields.slice(5).join(' '),
    }))
    .filter(({ size, available }) => size > 0 && Number.isFinite(size) && Number.isFinite(available))
  const mountedAt = (path: string) => volumes.find(({ mountPoint }) => mountPoint === path)
  const volume = mountedAt(MAC_DATA_VOLUME) ?? mountedAt('/') ?? volumes[0]
  if (!volume) return null
  const { size } = volume
  // Used space is reckoned from these two and can't fall below zero. With 500 GB and 125 GB
  // available, 375 GB are used, or 75%.
  const available = Math.min(volume.available, size)
  return {
    total: formatStorage(size),
    used: formatStorage(size - available),
    available: formatStorage(available),
    usagePercent: `${Math.round(((size - available) / size) * 100)}%`,
  }
}

/**
 * Units are decimal: 9_440_000_000 gives "9.4 GB", 42_400_000_000 gives "42 GB" and
 * 1_500_000_000_000 gives "1.5 TB".
 */
export function formatStorage(bytes: number): string {
  const gigabytes = bytes / BYTES_PER_GB
  if (gigabytes >= 1000) return `${(gigabytes / 1000).toFixed(1)} TB`
  return `${gigabytes >= 10 ? Math.round(gigabytes) : gigabytes.toFixed(1)} GB`
}
