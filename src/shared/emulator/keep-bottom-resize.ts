import { type Emulator, screenRowText } from './emulator'
import { emulatorInternals } from './internals'

/** At most this many blank rows at the bottom and the screen counts as filled when it grows. */
const FILLED_SCREEN_BLANK_ROWS = 2
/** Blank rows kept below the content when the screen shrinks. */
const FRAME_BLANK_ROWS = 1

/**
 * Resizes and keeps what stands at the bottom of the screen.
 *
 * The emulator resizes around the cursor: a shrinking screen first loses the rows below it, even when they hold an
 * agent's input box and status rows. So the cursor waits on the lowest row worth keeping while the size changes.
 */
export function resizeKeepingBottom(emulator: Emulator, cols: number, rows: number): void {
  const cursor = emulatorInternals(emulator)?.buffer
  const anchor =
    cursor && rows !== emulator.rows && showsWholeNormalScreen(emulator, cursor)
      ? anchorRowFor(emulator, cursor.y, rows)
      : null
  if (!cursor || anchor === null) {
    emulator.resize(cols, rows)
    return
  }
  const distance = anchor - cursor.y
  cursor.y = anchor
  emulator.resize(cols, rows)
  cursor.y = Math.max(0, cursor.y - distance)
}

/** The row on which the cursor waits during a resize, or null when a plain resize serves. */
function anchorRowFor(emulator: Emulator, cursorRow: number, newRows: number): number | null {
  const last = emulator.rows - 1
  const blank = blankRowsAtBottom(emulator, cursorRow)
  if (last - cursorRow <= blank) return null
  if (newRows < emulator.rows) return last - Math.max(0, blank - FRAME_BLANK_ROWS)
  return blank <= FILLED_SCREEN_BLANK_ROWS ? last : null
}

/** Blank rows between the lowest text and the end of the screen; the cursor's row and those above don't count. */
function blankRowsAtBottom(emulator: Emulator, cursorRow: number): number {
  const last = emulator.rows - 1
  let row = last
  while (row > cursorRow && screenRowText(emulator, row).trim() === '') row--
  return last - row
}

function showsWholeNormalScreen(
  emulator: Emulator,
  region: { scrollTop: number; scrollBottom: number },
): boolean {
  return (
    emulator.buffer.active.type === 'normal' &&
    region.scrollTop === 0 &&
    region.scrollBottom === emulator.rows - 1
  )
}
