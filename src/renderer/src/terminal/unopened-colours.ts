import type { ITheme, Terminal } from '@xterm/xterm'
import {
  type ColourRequest,
  ColourRequestType,
  changeColours,
  watchColours,
} from '../../../shared/emulator/internals'

/** The names of a theme in the order of the palette. */
const PALETTE = [
  ...(['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const),
  ...(['brightBlack', 'brightRed', 'brightGreen', 'brightYellow'] as const),
  ...(['brightBlue', 'brightMagenta', 'brightCyan', 'brightWhite'] as const),
]
const OTHERS = ['foreground', 'background', 'cursor'] as const
const FIRST_OTHER = 256

/**
 * Until it is opened, an emulator knows no colours. But agents ask for the background when they start, to choose some
 * that can be read on it, and shells may set their own. Answers the function that tells the opened emulator of those.
 */
export function keepColours(terminal: Terminal, theme: ITheme): () => void {
  const changes = new Map<number | undefined, ColourRequest>()
  watchColours(terminal, requests => {
    if (terminal.element) return
    for (const request of requests) {
      const { type, index } = request
      if (type === ColourRequestType.Report) {
        report(terminal, index!, changes.get(index)?.color ?? colourOf(theme, index!))
        continue
      }
      // The last one counts, in the order in which they came.
      changes.delete(index)
      changes.set(index, request)
    }
  })
  return () => changeColours(terminal, [...changes.values()])
}

function colourOf(theme: ITheme, index: number): readonly number[] {
  const name = PALETTE[index] ?? OTHERS[index - FIRST_OTHER]
  const [, ...parts] = /^#(..)(..)(..)/.exec((name && theme[name]) ?? '') ?? []
  return parts.map(part => Number.parseInt(part, 16))
}

function report(terminal: Terminal, index: number, colour: readonly number[]): void {
  if (colour.length === 0) return
  const number = index < FIRST_OTHER ? `4;${index}` : 10 + index - FIRST_OTHER
  const parts = colour.map(part => part.toString(16).padStart(2, '0').repeat(2))
  terminal.input(`\x1b]${number};rgb:${parts.join('/')}\x1b\\`, false)
}
