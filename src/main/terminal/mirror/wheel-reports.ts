import type { Terminal } from '@xterm/headless'
import { emulatorInternals } from '../../../shared/emulator/internals'

const MOST_NOTCHES = 500
const [UP, DOWN] = [64, 65]

/**
 * What a mouse in the middle of the screen would tell the program in it; nothing if that draws below its history. One that
 * leaves the mouse alone gets arrow keys, as from every terminal.
 */
export function wheelReports(terminal: Terminal, rows: number): string {
  const { buffer, modes, cols, rows: height } = terminal
  if (buffer.active.type !== 'alternate') return ''
  const notches = Math.min(MOST_NOTCHES, Math.trunc(Math.abs(rows)))
  const listens = !['none', 'x10'].includes(modes.mouseTrackingMode)
  if (!listens) {
    // In an editor or a menu they also go somewhere: not far out of sight.
    if (notches > height) return ''
    const arrow = `\x1b${modes.applicationCursorKeysMode ? 'O' : '['}${rows < 0 ? 'A' : 'B'}`
    return arrow.repeat(notches)
  }
  if (emulatorInternals(terminal)?.mouseEncoding !== 'SGR') return ''
  const report = `\x1b[<${rows < 0 ? UP : DOWN};${(cols >> 1) + 1};${(height >> 1) + 1}M`
  // Agents scroll by about a row for each.
  return report.repeat(notches)
}
