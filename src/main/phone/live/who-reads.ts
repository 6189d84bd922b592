import type { FrontProgram } from '../../agent-programs/front-programs'
import { linesUnderInputBox } from '../../agent-programs/screen/input-box'
import { questionRegion, showsQuestion } from '../../agent-programs/screen/question'
import { isBlank } from '../../agent-programs/screen/text'
import type { ScreenReaders } from '../../terminal/mirror/screen-readers'

type Screens = Pick<ScreenReaders, 'askingRows' | 'screen' | 'inputLine'>

/** So much of what stands above a shell's prompt tells it from another one. */
const SHELL_ROWS = 5
const FIRST_OPTION = /^[\s│┃]*[❯›>]?\s*1\.\s/

/** An agent's question, without the options: what is picked there moves. Empty when none is asked. */
export function askedRows(mirror: Screens, sessionId: string): readonly string[] {
  const region = questionRegion(linesUnderInputBox(mirror.askingRows(sessionId)))
  if (!showsQuestion(region)) return []
  const options = region.findLastIndex(row => FIRST_OPTION.test(row))
  return options > 0 ? region.slice(0, options) : region
}

/**
 * The rows that tell who takes an Enter. None for an agent that asks nothing, and for a program that doesn't stop behind some
 * words.
 */
export function rowsBeforeEnter(
  mirror: Screens,
  sessionId: string,
  reader: FrontProgram['reader'] | null,
): readonly string[] {
  const asked = askedRows(mirror, sessionId)
  if (asked.length > 0) return asked
  const written = mirror.screen(sessionId).filter(row => !isBlank(row))
  if (reader === 'shell') return written.slice(-SHELL_ROWS)
  const last = written.at(-1)?.trim()
  const { before } = mirror.inputLine(sessionId)
  const waits = reader === 'other' && last !== undefined && before.trimEnd().endsWith(last)
  return waits ? [last] : []
}
