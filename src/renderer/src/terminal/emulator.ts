import { FitAddon } from '@xterm/addon-fit'
import { type ITheme, Terminal } from '@xterm/xterm'
import '@xterm/xterm/css/xterm.css'
import { drawSelectionOnlyIfAny, measureScrollAreaOncePerFrame } from '../../../shared/emulator/drawing'
import { keepProgramsOnScreen } from '../../../shared/emulator/internals'
import { keepLinks } from '../../../shared/emulator/links'
import { parseInTurns } from '../../../shared/emulator/parsing'
import { HISTORY_LINES } from '../../../shared/emulator/waiting-output'
import { countEmojiAsWide } from '../../../shared/emulator/widths'
import type { TerminalSize } from '../../../shared/terminal'
import { terminalColours } from '../design/terminal-colours'
import { typeComposedText } from './composed-text'
import { fontFamilies } from './font-families'
import { shareStyles } from './shared-styles'
import { keepColours } from './unopened-colours'

const DEFAULT_FONT_SIZE = 14
/** The parameter of "erase in display" for all that was scrolled away. */
const ERASE_HISTORY = 3
const BACKGROUND = '#0f0f12'
let theme: ITheme | undefined
/** Each window asks once. */
let screenReader: Promise<boolean> | undefined

export interface TerminalFont {
  fontSize?: number
  fontFamily?: string | null
}

/** To be waited for before an emulator opens: it measures its letters once, and keeps pictures of them. */
export async function loadTerminalFont(): Promise<void> {
  // Letters, lines and signs come from files of their own.
  await Promise.all(
    [400, 700].map(weight => document.fonts.load(`${weight} 14px "JetBrains Mono Variable"`, 'A│⏸')),
  )
}

/**
 * An emulator that takes in output without a place in the page. `open` gives it one: what makes the elements costs
 * more than all the rest. To change its size later costs as much as to make it.
 */
export function createEmulator(
  font: TerminalFont,
  size?: TerminalSize,
): {
  terminal: Terminal
  open(host: HTMLElement, font: TerminalFont): FitAddon
} {
  // To read them takes as long as to make the emulator.
  theme ??= {
    ...terminalColours(),
    background: `${BACKGROUND}00`,
    foreground: '#e0e0e0',
    cursor: '#ffffff',
    selectionBackground: 'rgba(255, 255, 255, 0.3)',
  }
  const terminal = new Terminal({
    ...size,
    ...fontOptions(font),
    allowProposedApi: true,
    allowTransparency: true,
    cursorBlink: true,
    // The only way to select text on macOS while a program takes the mouse; elsewhere Shift does it.
    macOptionClickForcesSelection: true,
    scrollback: HISTORY_LINES,
    // Agents repaint their whole screen. What they clear stays in the history.
    scrollOnEraseInDisplay: true,
    theme,
  })
  screenReader ??= window.api.hasScreenReader()
  // It costs time with each piece of output. The first terminals don't wait for the answer.
  void screenReader.then(isOn => isOn && Object.assign(terminal.options, { screenReaderMode: true }))
  countEmojiAsWide(terminal)
  keepProgramsOnScreen(terminal)
  followWhenHistoryIsErased(terminal)
  keepLinks(terminal)
  parseInTurns(terminal, error => console.error('[Terminal] The emulator failed on some output:', error))
  const showColours = keepColours(terminal, theme)

  const open = (host: HTMLElement, font: TerminalFont) => {
    // Cells with attributes are painted opaque all the same, in the colour that the transparent one names.
    host.style.backgroundColor = BACKGROUND
    const fit = new FitAddon()
    terminal.loadAddon(fit)
    Object.assign(terminal.options, fontOptions(font))
    terminal.open(host)
    typeComposedText(terminal)
    showColours()
    shareStyles(terminal)
    drawSelectionOnlyIfAny(terminal)
    measureScrollAreaOncePerFrame(terminal)
    scrollProgramsByWheel(terminal)
    return fit
  }
  return { terminal, open }
}

/** Where the person had scrolled to is gone then. Test watchers begin each run like that. */
function followWhenHistoryIsErased(terminal: Terminal): void {
  terminal.parser.registerCsiHandler({ final: 'J' }, ([parameter]) => {
    if (parameter === ERASE_HISTORY) terminal.scrollToBottom()
    return false
  })
}

/** What the browser reports for one notch of a mouse's wheel, and for proportionally less on a touchpad. */
const WHEEL_NOTCH = 120
const LINES_PER_NOTCH = 3

/**
 * A full-screen program that leaves the mouse alone gets arrow keys for the wheel. The emulator sends one for each
 * notch, which is slow work in a pager.
 */
function scrollProgramsByWheel(terminal: Terminal): void {
  let left = 0
  terminal.attachCustomWheelEventHandler(event => {
    const { buffer, modes } = terminal
    if (buffer.active.type === 'normal' || modes.mouseTrackingMode !== 'none') return true
    const { wheelDeltaY } = event as WheelEvent & { wheelDeltaY: number }
    left -= (wheelDeltaY / WHEEL_NOTCH) * LINES_PER_NOTCH
    const lines = Math.trunc(left)
    left -= lines
    const arrow = `\x1b${modes.applicationCursorKeysMode ? 'O' : '['}${lines < 0 ? 'A' : 'B'}`
    if (lines !== 0) terminal.input(arrow.repeat(Math.abs(lines)))
    return false
  })
}

/** Answers whether anything changed: each change measures the font and draws everything anew. */
export function applyFont(terminal: Terminal, font: TerminalFont): void {
  const { fontSize, fontFamily } = fontOptions(font)
  if (terminal.options.fontSize !== fontSize) terminal.options.fontSize = fontSize
  if (terminal.options.fontFamily !== fontFamily) terminal.options.fontFamily = fontFamily
  shareStyles(terminal)
}

export const fontOptions = ({ fontSize = DEFAULT_FONT_SIZE, fontFamily }: TerminalFont) => ({
  fontSize,
  fontFamily: fontFamilies(fontFamily ?? ''),
})
