import type { Terminal } from '@xterm/headless'
import { emulatorInternals } from '../../../shared/emulator/internals'
import { countsWholeLetters } from '../../../shared/emulator/widths'
import type { TerminalSnapshot } from '../../../shared/terminal'
import { drawBuffer, type ProgramCursor } from './draw-buffer'

/** History lines that a mirror keeps, and the most that a snapshot carries. */
export const MIRROR_SCROLLBACK = 2000

/**
 * History and screen, with all that a running program has set, for a view that goes on from here. `unfinished` is the
 * beginning of a control sequence whose end the view gets as the program's next output.
 */
export function liveSnapshot(terminal: Terminal, unfinished = ''): TerminalSnapshot {
  const { cols, rows, buffer } = terminal
  const { style: next, saved } = emulatorInternals(terminal) ?? {}
  const cursor = { next, saved } as ProgramCursor
  const isCovered = buffer.active.type === 'alternate'
  // The rows of the program that set it have these widths.
  const widths = countsWholeLetters(terminal) ? '\x1b[?2027h' : ''
  let data = drawBuffer(buffer.normal, rows, MIRROR_SCROLLBACK, isCovered ? {} : cursor)
  if (isCovered) data += `\x1b[?1049h\x1b[H${widths}${drawBuffer(buffer.active, rows, 0, cursor)}`
  else data = widths + data
  return { data: data + modeSequences(terminal) + unfinished, cols, rows }
}

/** The lines to keep: a later shell finds no modes set and no program's screen. */
export function diskSnapshot(terminal: Terminal): TerminalSnapshot {
  const { cols, rows, buffer } = terminal
  return { data: drawBuffer(buffer.normal, rows, MIRROR_SCROLLBACK), cols, rows }
}

const MOUSE_TRACKING = {
  none: '',
  x10: '\x1b[?9h',
  vt200: '\x1b[?1000h',
  drag: '\x1b[?1002h',
  any: '\x1b[?1003h',
}
const MOUSE_ENCODING: Record<string, string> = { SGR: '\x1b[?1006h', SGR_PIXELS: '\x1b[?1016h' }

function modeSequences(terminal: Terminal): string {
  const { modes, rows } = terminal
  let text = MOUSE_TRACKING[modes.mouseTrackingMode]
  if (modes.applicationCursorKeysMode) text += '\x1b[?1h'
  if (modes.applicationKeypadMode) text += '\x1b[?66h'
  if (modes.bracketedPasteMode) text += '\x1b[?2004h'
  if (modes.insertMode) text += '\x1b[4h'
  if (modes.reverseWraparoundMode) text += '\x1b[?45h'
  if (modes.sendFocusMode) text += '\x1b[?1004h'
  if (!modes.wraparoundMode) text += '\x1b[?7l'

  const internals = emulatorInternals(terminal)
  if (!internals) return text
  text += MOUSE_ENCODING[internals.mouseEncoding] ?? ''
  if (internals.cursorHidden) text += '\x1b[?25l'
  const { x, y, scrollTop, scrollBottom } = internals.buffer
  const hasRegion = scrollTop > 0 || scrollBottom < rows - 1
  if (!hasRegion && !modes.originMode) return text
  if (hasRegion) text += `\x1b[${scrollTop + 1};${scrollBottom + 1}r`
  if (modes.originMode) text += '\x1b[?6h'
  // Both send the cursor home, and with the second mode rows are counted from the region's first.
  return `${text}\x1b[${y + 1 - (modes.originMode ? scrollTop : 0)};${x + 1}H`
}
