/*
 * Takes one message of a phone's terminal, checks its shape, the role of the device and the
 * length, and acts on it. Input that carries a request id and marks of the screen goes through the
 * keyboard, which may refuse it when the screen has changed. Other input is written to the
 * terminal directly. Both ways run inside `visit.once` under the request id, and a note is logged
 * only after something was typed.
 */
import {
  MAY_BE_TYPED_MESSAGE,
  NOT_TYPED_MESSAGE,
  PHONE_MAX_INPUT_LENGTH,
  type PhoneTerminalMessage,
} from '../../../shared/phone/api'
import { COMPUTER_WORD } from '../../computer-word'
import { type JsonRecord, parseRecord } from '../../disk/json-record'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../../terminal/terminal-manager'
import type { SocketVisit } from '../server/phone-sockets'
import type { PhoneKeyboard } from './phone-keyboard'

/** Nobody asks for single keys again, but for lines, also after a new start. */
const AS_LINE = { unknown: async () => MAY_BE_TYPED_MESSAGE }

export interface TerminalInputDependencies {
  terminals: Pick<TerminalManager, 'writeFromView'>
  mirror: Pick<TerminalMirror, 'wheelReports'>
  keyboard: PhoneKeyboard
  /** Notes in the session's log what a phone did. */
  record(sessionId: string, detail: string): void
}

/** Does what a phone's terminal says. Answers what to tell it. */
export async function hearTerminalInput(
  text: string,
  visit: SocketVisit,
  deps: TerminalInputDependencies,
): Promise<PhoneTerminalMessage | null> {
  const message = parseRecord(text)
  if (!message) return refuse('bad_message', 'Not a message.')
  const { type, data, requestId, rows } = message
  // Handled before the checks of input, since a turn of the wheel has no `data`. For a device that
  // only watches nothing is turned, yet a request id is still answered.
  if (type === 'wheel' && typeof rows === 'number') {
    if (visit.role !== 'watch') turnWheel(visit.sessionId, rows, deps)
    return typeof requestId === 'string' ? outcome(requestId, null) : null
  }
  // A question asks what became of an earlier request, so it passes without `data`.
  const isQuestion = type === 'ask' && typeof requestId === 'string'
  if (type !== 'input' && !isQuestion) {
    // Whatever else carries `cols` or `rows` counts as an attempt to resize, whatever its type.
    const isResize = type === 'resize' || 'cols' in message || 'rows' in message
    return isResize
      ? refuse('resize_not_allowed', `The phone shows the ${COMPUTER_WORD} terminal at its own size.`)
      : refuse('bad_message', 'Unknown message.')
  }
  const isEmpty = typeof data !== 'string' || data === ''
  // Stands before the check of the role, so empty input gets no error even from a device that only
  // watches.
  if (isEmpty && !isQuestion) return null
  if (visit.role === 'watch') return refuse('view_only', 'This device can only watch.')
  // A line that is still on its way finds this answer.
  if (isQuestion)
    return outcome(requestId, await visit.once(requestId, async () => NOT_TYPED_MESSAGE, AS_LINE))
  // Can't hold any more at this point, but tells the type checker that `data` is a string from
  // here on.
  if (isEmpty) return null
  // Input that is too long is refused whole, never cut. A text of just the permitted length
  // passes.
  if (data.length > PHONE_MAX_INPUT_LENGTH) {
    return refuse('too_large', `Input is limited to ${PHONE_MAX_INPUT_LENGTH} characters at a time.`)
  }
  // Without an id or an array of marks there is nothing to compare the screen with.
  return typeof requestId === 'string' && Array.isArray(message['seen'])
    ? outcome(requestId, await typeWhereMeant(data, requestId, message, visit, deps))
    : typeAsItComes(data, requestId, visit, deps)
}

/** Nothing is typed for a program that doesn't listen any more, however late this comes. */
function turnWheel(sessionId: string, rows: number, { mirror, terminals }: TerminalInputDependencies): void {
  const reports = mirror.wheelReports(sessionId, rows)
  if (reports !== '') terminals.writeFromView(sessionId, reports)
}

/** Answers why it wasn't typed. */
function typeWhereMeant(
  data: string,
  requestId: string,
  { enter, until, seen }: JsonRecord,
  { sessionId, once, stillAllowed }: SocketVisit,
  { keyboard, record }: TerminalInputDependencies,
): Promise<string | null> {
  // Only a real `true` counts, as the message is unchecked JSON.
  const isLine = enter === true
  const type = async () => {
    // `until` is handed on as it came, and the keyboard checks it. The caller has made sure that
    // `seen` is an array. `allowed` stays a function because the keyboard asks again before each
    // write, so a right withdrawn between text and Enter stops the Enter.
    const input = { data, enter: isLine, until, seen: new Set(seen as unknown[]), allowed: stillAllowed }
    const refusal = await keyboard.type(sessionId, input)
    if (refusal === null) record(sessionId, 'typed in the terminal')
    return refusal
  }
  return once(requestId, type, isLine ? AS_LINE : {})
}

/** For pages that don't say what their keys are meant for. */
function typeAsItComes(
  data: string,
  requestId: unknown,
  { sessionId, once }: SocketVisit,
  { terminals, record }: TerminalInputDependencies,
): PhoneTerminalMessage | null {
  // The log gets a note only if the terminal took the data, and never the text itself.
  const type = () => {
    if (!terminals.writeFromView(sessionId, data)) return false
    record(sessionId, 'typed in the terminal')
    return true
  }
  const isTyped = once(requestId, type, { counts: isTyped => isTyped })
  // A write that failed is answered with silence, as is input without a request id.
  return isTyped && typeof requestId === 'string' ? { type: 'typed', requestId } : null
}

const outcome = (requestId: string, refusal: string | null): PhoneTerminalMessage =>
  refusal === null ? { type: 'typed', requestId } : { type: 'refused', requestId, message: refusal }

type RefusalReason = Extract<PhoneTerminalMessage, { type: 'error' }>['reason']

/**
 * `as const` keeps `type` the literal `'error'`, without which the result wouldn't fit
 * `PhoneTerminalMessage`.
 */
const refuse = (reason: RefusalReason, message: string) => ({ type: 'error', reason, message }) as const
