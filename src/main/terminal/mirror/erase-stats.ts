import type { TerminalSize } from '../../../shared/terminal'

const ERASE_STATS_WINDOW_SECONDS = 60
const MAX_UINT32 = 4294967295
const EMPTY = -1

/** Places of a bucket's counters. */
const CUU_COUNT = 0
const CUU_MAX = 1
const CUD_MAX = 2
const EL = 3
const ED = 6
const COUNTERS = 10

/** How a program moved the cursor and erased during the last minute. */
export interface EraseStats {
  windowSec: number
  /** The size at the latest record. */
  cols: number
  rows: number
  /** The size at the earliest record. */
  fromCols: number
  fromRows: number
  cuuCount: number
  cuuMax: number
  cudMax: number
  /** Erase in line, by parameter 0 to 2. */
  el: [number, number, number]
  /** Erase in display, by parameter 0 to 3. */
  ed: [number, number, number, number]
}

/**
 * One bucket a second, in flat arrays: recording runs inside the emulator's parser, for every such sequence, and
 * must cost nothing.
 */
export class EraseStatsWindow {
  private readonly seconds = new Float64Array(ERASE_STATS_WINDOW_SECONDS).fill(EMPTY)
  private readonly counters = new Uint32Array(ERASE_STATS_WINDOW_SECONDS * COUNTERS)
  private readonly cols = new Uint16Array(ERASE_STATS_WINDOW_SECONDS)
  private readonly rows = new Uint16Array(ERASE_STATS_WINDOW_SECONDS)

  cursorUp(distance: number, time: number, cols: number, rows: number): void {
    const at = this.bucket(time, cols, rows)
    this.counters[at + CUU_COUNT]! += 1
    this.keepLargest(at + CUU_MAX, distance)
  }

  cursorDown(distance: number, time: number, cols: number, rows: number): void {
    this.keepLargest(this.bucket(time, cols, rows) + CUD_MAX, distance)
  }

  eraseInLine(parameter: number, time: number, cols: number, rows: number): void {
    if (parameter < 0 || parameter > 2) return
    this.counters[this.bucket(time, cols, rows) + EL + parameter]! += 1
  }

  eraseInDisplay(parameter: number, time: number, cols: number, rows: number): void {
    if (parameter < 0 || parameter > 3) return
    this.counters[this.bucket(time, cols, rows) + ED + parameter]! += 1
  }

  reset(): void {
    this.seconds.fill(EMPTY)
  }

  read(time: number, size: TerminalSize): EraseStats {
    const stats: EraseStats = {
      windowSec: ERASE_STATS_WINDOW_SECONDS,
      cols: size.cols,
      rows: size.rows,
      fromCols: size.cols,
      fromRows: size.rows,
      cuuCount: 0,
      cuuMax: 0,
      cudMax: 0,
      el: [0, 0, 0],
      ed: [0, 0, 0, 0],
    }
    const now = Math.floor(time / 1000)
    let oldest = Number.POSITIVE_INFINITY
    let newest = Number.NEGATIVE_INFINITY
    for (let index = 0; index < ERASE_STATS_WINDOW_SECONDS; index++) {
      const second = this.seconds[index]!
      if (second === EMPTY || second > now || now - second >= ERASE_STATS_WINDOW_SECONDS) continue
      const at = index * COUNTERS
      stats.cuuCount += this.counters[at + CUU_COUNT]!
      stats.cuuMax = Math.max(stats.cuuMax, this.counters[at + CUU_MAX]!)
      stats.cudMax = Math.max(stats.cudMax, this.counters[at + CUD_MAX]!)
      for (let p = 0; p < stats.el.length; p++) stats.el[p]! += this.counters[at + EL + p]!
      for (let p = 0; p < stats.ed.length; p++) stats.ed[p]! += this.counters[at + ED + p]!
      if (second < oldest) {
        oldest = second
        stats.fromCols = this.cols[index]!
        stats.fromRows = this.rows[index]!
      }
      if (second > newest) {
        newest = second
        stats.cols = this.cols[index]!
        stats.rows = this.rows[index]!
      }
    }
    return stats
  }

  /** A missing or zero parameter moves the cursor by one row. */
  private keepLargest(place: number, distance: number): void {
    const rows = distance > 0 ? Math.floor(Math.min(distance, MAX_UINT32)) : 1
    if (rows > this.counters[place]!) this.counters[place] = rows
  }

  /** Where the counters of that second begin. */
  private bucket(time: number, cols: number, rows: number): number {
    const second = Math.floor(time / 1000)
    const remainder = second % ERASE_STATS_WINDOW_SECONDS
    const index = remainder < 0 ? remainder + ERASE_STATS_WINDOW_SECONDS : remainder
    const at = index * COUNTERS
    if (this.seconds[index] !== second) {
      this.seconds[index] = second
      this.counters.fill(0, at, at + COUNTERS)
    }
    this.cols[index] = cols
    this.rows[index] = rows
    return at
  }
}

/** "60s 80x24→120x40 cuu=3(max 12) cudMax=0 EL=5/0/2 ED=0/0/1/0" */
export function formatEraseStats(stats: EraseStats): string {
  const size = `${stats.cols}x${stats.rows}`
  const from = `${stats.fromCols}x${stats.fromRows}`
  return `${stats.windowSec}s ${from === size ? size : `${from}→${size}`} ${formatCounts(stats)}`
}

/** The line for a resize from that size, which it doesn't repeat; undefined when nothing was counted. */
export function formatEraseStatsForResize(
  stats: EraseStats,
  preCols: number,
  preRows: number,
): string | undefined {
  if (!hasEraseStats(stats)) return undefined
  const sameSize =
    stats.cols === preCols &&
    stats.rows === preRows &&
    stats.fromCols === preCols &&
    stats.fromRows === preRows
  return sameSize ? `${stats.windowSec}s ${formatCounts(stats)}` : formatEraseStats(stats)
}

function hasEraseStats(stats: EraseStats): boolean {
  return [stats.cuuCount, stats.cudMax, ...stats.el, ...stats.ed].some(count => count > 0)
}

function formatCounts(stats: EraseStats): string {
  return (
    `cuu=${stats.cuuCount}(max ${stats.cuuMax}) cudMax=${stats.cudMax} ` +
    `EL=${stats.el.join('/')} ED=${stats.ed.join('/')}`
  )
}
