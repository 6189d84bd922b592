import type { RE2JS } from 're2js'
import type { LoopDetectionConfig } from '../../shared/records/settings'
import { readLoopPattern } from '../../shared/schedule/loop-pattern'
import type { LoopStatus } from '../../shared/schedule/loops'

/** Of a longer line, only the end is looked at. */
const MAX_LINE_LENGTH = 2000

interface Counting {
  previousStatus: LoopStatus
  count: number
  lastCountedAt: number | null
  /** What was printed after the last line break; only while lines are counted. */
  lineBuffer: string
  /** The first round is under way when the counting begins, so it only prepares for the next. */
  primed: boolean
}

export interface LoopIteration {
  terminalId: string
  /** 1 for the first. */
  index: number
  at: number
}

/** Counts the rounds of agents that repeat a task: by the lulls in their output, or by the lines that they print. */
export class LoopCounter {
  private readonly terminals = new Map<string, Counting>()
  private pattern: RE2JS | null

  constructor(
    private config: LoopDetectionConfig,
    private readonly onIteration: (iteration: LoopIteration) => void,
  ) {
    this.pattern = readLoopPattern(config.customPattern)
  }

  updateConfig(config: LoopDetectionConfig): void {
    this.config = config
    this.pattern = readLoopPattern(config.customPattern)
  }

  unregister(terminalId: string): void {
    this.terminals.delete(terminalId)
  }

  recordStatus(terminalId: string, status: LoopStatus, at: number): void {
    const counting = this.countingOf(terminalId)
    const change = `${counting.previousStatus} ${status}`
    counting.previousStatus = status
    if (this.pattern) return
    const counted = { settle: 'running ready', start: 'ready running' }[this.config.countMode]
    if (change !== counted) return
    if (counting.primed) this.count(terminalId, counting, at)
    else counting.primed = true
  }

  recordOutput(terminalId: string, data: string, at: number): void {
    if (!this.pattern) return
    const counting = this.countingOf(terminalId)
    const end = data.lastIndexOf('\n')
    if (end < 0) {
      counting.lineBuffer = (counting.lineBuffer + data).slice(-MAX_LINE_LENGTH)
      return
    }
    const lines = (counting.lineBuffer + data.slice(0, end)).split('\n')
    counting.lineBuffer = data.slice(end + 1).slice(-MAX_LINE_LENGTH)
    for (const line of lines) {
      if (this.isAbsorbed(counting, at)) return
      if (line && this.pattern.test(line.slice(-MAX_LINE_LENGTH))) this.count(terminalId, counting, at)
    }
  }

  /** Begins anew, with the first round under way. */
  reset(terminalId: string): void {
    const counting = this.terminals.get(terminalId)
    if (counting) Object.assign(counting, { ...fresh(), lineBuffer: counting.lineBuffer })
  }

  private count(terminalId: string, counting: Counting, at: number): void {
    if (this.isAbsorbed(counting, at)) return
    counting.count++
    counting.lastCountedAt = at
    this.onIteration({ terminalId, index: counting.count, at })
  }

  /** Too soon after the last round to be another one. The clock may have been set back since. */
  private isAbsorbed({ lastCountedAt }: Counting, at: number): boolean {
    return lastCountedAt !== null && Math.abs(at - lastCountedAt) < this.config.debounceMs
  }

  private countingOf(terminalId: string): Counting {
    const counting = this.terminals.get(terminalId) ?? fresh()
    this.terminals.set(terminalId, counting)
    return counting
  }
}

function fresh(): Counting {
  return { previousStatus: 'ready', count: 0, lastCountedAt: null, lineBuffer: '', primed: false }
}
