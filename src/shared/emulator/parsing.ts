import { changeParsing, limitJoinedCharacters, watchNumbers } from './internals'

/** Both the page and Node.js have them; the types of this folder know neither. */
declare const performance: { now(): number }
declare const setTimeout: (task: () => void, ms: number) => unknown

/** Whoever waits for the thread often needs it several times before something is done, and waits for a turn each time. */
const TURN_MS = 6
/** In characters. The dearest sequences of two or three take some five milliseconds for so many. */
const STEP_LENGTH = 256
/** In code units. No writing has half as many, and one with thousands of accents takes seconds to draw. */
const LONGEST_CHARACTER = 64

interface ParsingEmulator {
  readonly options: { logLevel?: unknown }
  readonly cols: number
  readonly rows: number
  readonly buffer: {
    readonly active: {
      readonly baseY: number
      readonly cursorX: number
      readonly cursorY: number
      getLine(
        row: number,
      ): { translateToString(trimRight: boolean, from: number, to: number): string } | undefined
    }
  }
  readonly parser: {
    registerEscHandler(sequence: { final: string }, handle: () => boolean | Promise<boolean>): unknown
  }
}

/**
 * Whatever a program prints, the emulator leaves its thread to others every few milliseconds. It also goes on after a
 * fault of its own: a few rare sequences make it throw while it parses. It would take in nothing more then, and outside
 * a page the error would end the process. What is lost is the rest of one step.
 */
export function parseInTurns(emulator: ParsingEmulator, report: (error: unknown) => void): void {
  // It writes a line for each sequence that it doesn't know, of which a binary file holds thousands.
  emulator.options.logLevel = 'off'
  let end = 0
  const isOver = () => performance.now() >= end

  changeParsing(emulator, (parse, startAnew) => {
    let done = 0
    return (text, answer) => {
      end = performance.now() + TURN_MS
      while (done < text.length) {
        try {
          const interrupted = parse(text.slice(done, done + STEP_LENGTH), answer)
          if (interrupted) return interrupted
        } catch (error) {
          startAnew()
          report(error)
        }
        done += STEP_LENGTH
        if (done < text.length && isOver()) return nextTurn(true)
      }
      done = 0
      return undefined
    }
  })

  const waitIfOver = () => isOver() && nextTurn(false as const)
  // It makes everything anew, in a page also what is around the screen.
  emulator.parser.registerEscHandler({ final: 'c' }, waitIfOver)
  // These the emulator does as often as their number says, which may be two thousand million times.
  const limit = (finals: string, most: () => number) => {
    for (const final of finals) {
      watchNumbers(emulator, final, numbers => {
        numbers[0] = Math.min(numbers[0]!, most())
        return waitIfOver()
      })
    }
  }
  // Lines are inserted, deleted and scrolled.
  limit('LMST', () => emulator.rows)
  // The cursor goes from tab stop to tab stop.
  limit('IZ', () => emulator.cols)
  // The last character is repeated, with all its accents.
  limit('b', () => Math.ceil((emulator.rows * emulator.cols) / Math.max(1, lengthBeforeCursor(emulator) - 1)))
  limitJoinedCharacters(emulator, LONGEST_CHARACTER)
}

/** The emulator goes on at once after a promise that was kept already: by itself, it rests only after twelve milliseconds. */
const nextTurn = <Answer>(answer: Answer) =>
  new Promise<Answer>(resolve => setTimeout(() => resolve(answer), 0))

/** Of the last two cells, since a character may take both; otherwise the one before it counts as well. */
function lengthBeforeCursor({ buffer: { active } }: ParsingEmulator): number {
  const { baseY, cursorX, cursorY } = active
  const line = active.getLine(baseY + cursorY)
  return line?.translateToString(false, Math.max(0, cursorX - 2), cursorX).length ?? 0
}
