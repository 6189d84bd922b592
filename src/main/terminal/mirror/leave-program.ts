import type { Terminal } from '@xterm/headless'

/** Modes and colours, the mouse, how letters are counted, and the shape of the cursor. */
const RESET = '\x1b[!p\x1b[?1000;1006;2027l\x1b[0 q'
const LEAVE_FULL_SCREEN = '\x1b[?1049l'

/**
 * What undoes all that an ended program has set, and moves the cursor to an empty line below what it printed. Written
 * without absolute rows, so that it also suits a view of another size.
 */
export function leaveProgram({ buffer, rows }: Terminal): string {
  const { normal } = buffer
  const isBlank = (row: number) =>
    (normal.getLine(normal.baseY + row)?.translateToString(true) ?? '').trim() === ''
  let last = rows - 1
  while (last > normal.cursorY && isBlank(last)) last--
  const distance = last - normal.cursorY
  return [
    buffer.active.type === 'alternate' ? LEAVE_FULL_SCREEN : '',
    RESET,
    distance > 0 ? `\x1b[${distance}B` : '',
    isBlank(last) ? '\r' : '\r\n',
  ].join('')
}
