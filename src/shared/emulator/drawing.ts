import { changeDrawing, changeMeasuring, changeSelectionDrawing } from './internals'

/** The page's own; the types of this folder know no page. */
declare const requestAnimationFrame: (task: () => void) => void
declare const setTimeout: (task: () => void, ms: number) => unknown
declare const clearTimeout: (timer: unknown) => void

/** While more output waits, pictures of it come no more often than this. */
const BEHIND_DRAW_INTERVAL_MS = 80

interface ScrolledEmulator {
  readonly buffer: { readonly active: { readonly viewportY: number; readonly baseY: number } }
}

/**
 * By itself the emulator draws between any two parts of its output. When it falls behind, that takes more than half of
 * its time, for pictures that nobody can read.
 */
export function drawSeldomWhile(isBehind: () => boolean, emulator: object): void {
  changeDrawing(emulator, draw => {
    let drawnAt = 0
    let undrawn: { start: number; end: number } | null = null
    let timer: unknown
    return function drawInTime(start, end, isUrgent = false) {
      const rows = {
        start: Math.min(start, undrawn?.start ?? start),
        end: Math.max(end, undrawn?.end ?? end),
      }
      clearTimeout(timer)
      const left = drawnAt + BEHIND_DRAW_INTERVAL_MS - Date.now()
      if (left > 0 && !isUrgent && isBehind()) {
        undrawn = rows
        timer = setTimeout(() => drawInTime(rows.start, rows.end), left)
        return
      }
      undrawn = null
      drawnAt = Date.now()
      draw(rows.start, rows.end)
    }
  })
}

/**
 * By itself the emulator draws a screen that scrolled once more, for the selection, also when there is none. Only a
 * view that was scrolled up needs that: what is printed below it may push other lines into it.
 */
export function drawSelectionOnlyIfAny(emulator: ScrolledEmulator): void {
  changeSelectionDrawing(emulator, draw => {
    let wasSelected = false
    return (start, end, isColumn) => {
      const isSelected = start !== undefined || end !== undefined
      const { viewportY, baseY } = emulator.buffer.active
      if (isSelected || wasSelected || viewportY < baseY) draw(start, end, isColumn)
      wasSelected = isSelected
    }
  })
}

/**
 * By itself the emulator measures its scroll area for every line that is printed, which takes a fifth of its time.
 * Whoever scrolls needs it up to date.
 */
export function measureScrollAreaOncePerFrame(emulator: object): void {
  changeMeasuring(emulator, measure => {
    let isOutdated = false
    const update = () => {
      if (!isOutdated) return
      isOutdated = false
      measure()
    }
    return {
      measure() {
        if (!isOutdated) requestAnimationFrame(update)
        isOutdated = true
      },
      beforeScrolling: update,
    }
  })
}
