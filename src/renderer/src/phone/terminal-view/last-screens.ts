import type { Terminal } from '@xterm/xterm'

const KEPT_HISTORY_ROWS = 300
const DIM = '\x1b[2m'
const HIDE_CURSOR = '\x1b[?25l'

export interface LastScreen {
  cols: number
  rows: number
  /** For an emulator of that size. */
  data: string
}

/** What each terminal showed when it was left: whoever comes back to one in a tunnel still finds it, paler than what is live. */
const lastScreens = new Map<string, LastScreen>()

export const screenBefore = (sessionId: string) => lastScreens.get(sessionId)

export function keepScreen(sessionId: string, { buffer, cols, rows }: Terminal): void {
  const { active } = buffer
  const { baseY, cursorX, cursorY } = active
  const last = baseY + rows - 1
  let text = ''
  for (let row = Math.max(0, baseY - KEPT_HISTORY_ROWS); row <= last; row++) {
    const goesOn = active.getLine(row + 1)?.isWrapped === true
    text += active.getLine(row)?.translateToString(!goesOn) ?? ''
    if (!goesOn && row < last) text += '\r\n'
  }
  const data = `${HIDE_CURSOR}${DIM}${text}\x1b[${cursorY + 1};${cursorX + 1}H`
  lastScreens.set(sessionId, { cols, rows, data })
}
