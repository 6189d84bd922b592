import type { ITheme } from '@xterm/xterm'

const ANSI_COLOURS = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const

const capitalised = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)

/** The terminal's colours as the emulator takes them: it paints on a canvas, which knows no custom properties. */
export function terminalColours(): ITheme {
  const style = getComputedStyle(document.documentElement)
  const token = (name: string) => style.getPropertyValue(`--terminal-${name}`).trim()
  const theme: Record<string, string> = {
    background: token('background'),
    foreground: token('foreground'),
    cursor: token('cursor'),
    cursorAccent: token('background'),
    selectionBackground: token('selection'),
  }
  for (const colour of ANSI_COLOURS) {
    theme[colour] = token(colour)
    theme[`bright${capitalised(colour)}`] = token(`bright-${colour}`)
  }
  return theme
}
