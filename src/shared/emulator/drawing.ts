/** The page's own; the types of this folder know no page. */
declare const requestAnimationFrame: (task: () => void) => void

/**
 * What an emulator in a page keeps to itself about drawing. Like the other internals: check it when the emulator's
 * version changes. Without it, everything is drawn one frame later.
 */
interface DrawingCore {
  _renderService?: {
    _renderRows?(start: number, end: number): void
    _handleIntersectionChange?(entry: { isIntersecting: boolean }): void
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

const coreOf = (emulator: object) => (emulator as { _core?: DrawingCore })._core

/** Draws in this step. After a resize the emulator waits for the next frame, and this one would show it empty. */
export function drawNow(emulator: { readonly rows: number }): void {
  coreOf(emulator)?._renderService?._renderRows?.(0, emulator.rows - 1)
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
