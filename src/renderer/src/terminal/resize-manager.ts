import type { TerminalSize } from '../../../shared/terminal'

/** Shorter buffers are laid out anew so quickly that nothing is gained by waiting. */
const SHORT_BUFFER_LINES = 200
const RESIZE_DELAY_MS = 100

interface ResizedTerminal {
  isVisible(): boolean
  /** Lines of the normal buffer, its history included. */
  bufferLength(): number
  currentSize(): TerminalSize | null
  apply(cols: number, rows: number): void
}

/**
 * Decides when a size is applied. A new width lays out the whole history anew, so while a person drags a window's
 * edge only the last one counts; a new height alone costs little.
 */
export class TerminalResizeManager {
  private latest: TerminalSize = { cols: 0, rows: 0 }
  private timer: number | null = null
  private cancelIdle: (() => void) | null = null

  constructor(private readonly terminal: ResizedTerminal) {}

  resize(cols: number, rows: number, immediate: boolean): void {
    this.latest = { cols, rows }
    const { terminal } = this
    if (immediate || terminal.bufferLength() < SHORT_BUFFER_LINES) {
      this.stopTimer()
      this.applyLatest()
    } else if (!terminal.isVisible()) {
      this.cancelIdle ??= whenIdle(() => {
        this.cancelIdle = null
        this.applyLatest()
      })
    } else if (this.timer === null && terminal.currentSize()?.cols === cols) {
      this.applyLatest()
    } else {
      this.stopTimer()
      this.timer = setTimeout(() => {
        this.timer = null
        this.applyLatest()
      }, RESIZE_DELAY_MS)
    }
  }

  /** Applies at once what waits for its time. */
  flush(): void {
    this.stopIdle()
    if (this.timer === null) return
    this.stopTimer()
    this.applyLatest()
  }

  dispose(): void {
    this.stopIdle()
    this.stopTimer()
  }

  private applyLatest(): void {
    this.terminal.apply(this.latest.cols, this.latest.rows)
  }

  private stopTimer(): void {
    if (this.timer !== null) clearTimeout(this.timer)
    this.timer = null
  }

  private stopIdle(): void {
    this.cancelIdle?.()
    this.cancelIdle = null
  }
}

/** Answers what cancels it. */
function whenIdle(task: () => void): () => void {
  if (typeof requestIdleCallback !== 'function') {
    const timer = setTimeout(task, RESIZE_DELAY_MS)
    return () => clearTimeout(timer)
  }
  const request = requestIdleCallback(task)
  return () => cancelIdleCallback(request)
}
