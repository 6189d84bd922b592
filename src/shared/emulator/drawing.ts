/** The page's own; the types of this folder know no page. */
declare const requestAnimationFrame: (task: () => void) => void
declare const setTimeout: (task: () => void, ms: number) => unknown
declare const clearTimeout: (timer: unknown) => void

/** While more output waits, pictures of it come no more often than this. */
const BEHIND_DRAW_INTERVAL_MS = 80

/**
 * What an emulator in a page keeps to itself about drawing. Like the other internals: check it when the emulator's
 * version changes. Without it, everything is drawn one frame later.
 */
interface DrawingCore {
  _renderService?: {
    _renderRows?(start: number, end: number, isUrgent?: boolean): void
    _handleIntersectionChange?(entry: { isIntersecting: boolean }): void
    handleSelectionChanged?(start: unknown, end: unknown, isColumn: boolean): void
  }
  _viewport?: {
    queueSync?(): void
    /** Where the person last scrolled to. */
    _latestYDisp?: number
    _sync?(...row: number[]): void
    scrollLines?(...args: unknown[]): void
    scrollToLine?(...args: unknown[]): void
  }
}

interface ScrolledEmulator {
  readonly buffer: { readonly active: { readonly viewportY: number; readonly baseY: number } }
}

const coreOf = (emulator: object) => (emulator as { _core?: DrawingCore })._core

/** Draws in this step. After a resize the emulator waits for the next frame, and this one would show it empty. */
export function drawNow(emulator: { readonly rows: number }): void {
  coreOf(emulator)?._renderService?._renderRows?.(0, emulator.rows - 1, true)
}

/**
 * By itself the emulator draws between any two parts of its output. When it falls behind, that takes more than half of
 * its time, for pictures that nobody can read.
 */
export function drawSeldomWhile(isBehind: () => boolean, emulator: object): void {
  const service = coreOf(emulator)?._renderService
  const draw = service?._renderRows?.bind(service)
  if (!service || !draw) return
  let drawnAt = 0
  let undrawn: { start: number; end: number } | null = null
  let timer: unknown
  service._renderRows = (start, end, isUrgent = false) => {
    const rows = {
      start: Math.min(start, undrawn?.start ?? start),
      end: Math.max(end, undrawn?.end ?? end),
    }
    clearTimeout(timer)
    const left = drawnAt + BEHIND_DRAW_INTERVAL_MS - Date.now()
    if (left > 0 && !isUrgent && isBehind()) {
      undrawn = rows
      timer = setTimeout(() => service._renderRows?.(rows.start, rows.end), left)
      return
    }
    undrawn = null
    drawnAt = Date.now()
    draw(rows.start, rows.end)
  }
}

/**
 * By itself the emulator draws a screen that scrolled once more, for the selection, also when there is none. Only a
 * view that was scrolled up needs that: what is printed below it may push other lines into it.
 */
export function drawSelectionOnlyIfAny(emulator: ScrolledEmulator): void {
  const service = coreOf(emulator)?._renderService
  const draw = service?.handleSelectionChanged?.bind(service)
  if (!service || !draw) return
  let wasSelected = false
  service.handleSelectionChanged = (start, end, isColumn) => {
    const isSelected = start !== undefined || end !== undefined
    const { viewportY, baseY } = emulator.buffer.active
    if (isSelected || wasSelected || viewportY < baseY) draw(start, end, isColumn)
    wasSelected = isSelected
  }
}

/** The emulator draws nothing while it is out of sight, and learns late that it came back. */
export function noteOnScreen(emulator: object): void {
  coreOf(emulator)?._renderService?._handleIntersectionChange?.({ isIntersecting: true })
}

/** The emulator measures its scroll area when its content changes, but not when its font or its place does. */
export function measureScrollArea(emulator: object): void {
  coreOf(emulator)?._viewport?.queueSync?.()
}

/**
 * By itself the emulator does this for every line that is printed, which takes a fifth of its time. Whoever scrolls
 * needs it up to date.
 */
export function measureScrollAreaOncePerFrame(emulator: object): void {
  const viewport = coreOf(emulator)?._viewport
  if (!viewport?._sync || !viewport.scrollLines || !viewport.scrollToLine) return
  const measure = viewport._sync.bind(viewport)
  let isOutdated = false
  const update = () => {
    if (!isOutdated) return
    isOutdated = false
    // Otherwise the scroll bar stays behind when the screen has come back to where the person last scrolled to.
    viewport._latestYDisp = undefined
    measure()
  }
  viewport._sync = (...row) => {
    if (row.length > 0) return measure(...row)
    if (!isOutdated) requestAnimationFrame(update)
    isOutdated = true
  }
  for (const name of ['scrollLines', 'scrollToLine'] as const) {
    const scroll = viewport[name]!.bind(viewport)
    viewport[name] = (...args) => {
      update()
      scroll(...args)
    }
  }
}
