import { changeParsing, limitJoinedCharacters, watchNumbers } from './internals'

/** Both the page and Node.js have it; the types of this folder know neither. */
declare const performance: { now(): number }

/** The emulator itself rests after this time, but only between two writes. */
const TURN_MS = 12
/** In characters. The dearest sequences of two or three take some ten milliseconds for so many. */
const STEP_LENGTH = 512
/** In code units. No writing has half as many, and one with thousands of accents takes seconds to draw. */
const LONGEST_CHARACTER = 64

interface SizedEmulator {
  readonly cols: number
  readonly rows: number
}

/**
 * Whatever a program prints, the emulator leaves its thread to others every few milliseconds. It also goes on after a
 * fault of its own: a few rare sequences make it throw while it parses. It would take in nothing more then, and outside
 * a page the error would end the process. What is lost is the rest of one step.
 */
export function parseInTurns(emulator: SizedEmulator, report: (error: unknown) => void): void {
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
        if (done < text.length && isOver()) return Promise.resolve(true)
      }
      done = 0
      return undefined
    }
  })

  // These the emulator does as often as their number says, which may be two thousand million times.
  const limit = (finals: string, most: () => number) => {
    for (const final of finals) {
      watchNumbers(emulator, final, numbers => {
        numbers[0] = Math.min(numbers[0]!, most())
        return isOver() && Promise.resolve(false)
      })
    }
  }
  // Lines are inserted, deleted and scrolled.
  limit('LMST', () => emulator.rows)
  // The cursor goes from tab stop to tab stop.
  limit('IZ', () => emulator.cols)
  // The last character is repeated.
  limit('b', () => emulator.rows * emulator.cols)
  limitJoinedCharacters(emulator, LONGEST_CHARACTER)
}
