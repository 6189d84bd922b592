import { setTimeout as sleep } from 'node:timers/promises'
import { NOT_TYPED_MESSAGE, PHONE_INPUT_FRESH_MS } from '../../../shared/phone/api'
import { rowWords, screenMarks } from '../../../shared/phone/screen-marks'
import { Refusal } from '../../refusal'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../../terminal/terminal-manager'
import type { InFront, InFrontReader } from '../../typing/in-front'
import type { Typing } from '../../typing/typing'
import { isLate } from '../server/acted-requests'
import { REVOKED_MESSAGE } from '../server/exchange'
import { askedRows, rowsBeforeEnter } from './who-reads'

/** Text and Enter never travel together: a program would take them for a paste. */
const ENTER_GAP_MS = 60
/** Agents take for a paste also what comes this quickly. It counts from when they have read the text, as their drawing tells. */
const AGENT_GAP_MS = 200
const DRAWN_MS = 1500
const LOOK_MS = 50
/** So short a text is a command by itself, such as the `q` that ends a pager. */
const KEYS_LENGTH = 2
const ENTER = '\r'
/** Empties the line of a shell, and of a terminal that waits for one. */
const CLEAR_LINE = '\x15'

const NO_ENTER = 'Something else came up before Enter, so it was not pressed. Look at the terminal.'
const ENDED = 'The shell in this session has exited.'

/** What was typed on a phone, and what it was meant for. */
export interface PhoneInput {
  data: string
  /** Enter follows. */
  enter: boolean
  until: unknown
  /** Marks of what the phone's screen showed. */
  seen: ReadonlySet<unknown>
  allowed(): boolean
}

interface PhoneKeyboardDependencies {
  terminals: Pick<TerminalManager, 'writeInput' | 'frontProgram'>
  mirror: Pick<TerminalMirror, 'flush' | 'screen' | 'askingRows' | 'inputLine' | 'lastOutputAt'>
  typing: Pick<Typing, 'inTypingLane' | 'sendInLane'>
  inFront: InFrontReader['read']
  /** Why nothing typed there would arrive, as a sentence. */
  inputRefusal(sessionId: string): string | null
}

/** Types what phones send into terminals, but only to whom their screens show. */
export class PhoneKeyboard {
  /** When something was refused last, by session. */
  private readonly refusedAt = new Map<string, number>()

  constructor(private readonly deps: PhoneKeyboardDependencies) {}

  /** Answers why it wasn't typed, or not in full; null when it was. */
  type(sessionId: string, input: PhoneInput): Promise<string | null> {
    return this.deps.typing.inTypingLane(sessionId, async () => {
      if (this.isBehindRefused(sessionId, input)) return NOT_TYPED_MESSAGE
      const refusal = await this.typeNow(sessionId, input)
      if (refusal === null) this.refusedAt.delete(sessionId)
      else this.refusedAt.set(sessionId, Date.now())
      return refusal
    })
  }

  /** Whoever sent it took it for granted that what they had typed before was typed, such as a ^C before a command. */
  private isBehindRefused(sessionId: string, { until }: PhoneInput): boolean {
    const refusedAt = this.refusedAt.get(sessionId)
    if (refusedAt === undefined || typeof until !== 'number' || isLate(until)) return false
    return until - PHONE_INPUT_FRESH_MS < refusedAt
  }

  private async typeNow(sessionId: string, input: PhoneInput): Promise<string | null> {
    const { terminals, mirror, inFront } = this.deps
    const { data, enter, until, seen } = input
    const sends = enter || data === ENTER
    const program = sends ? await terminals.frontProgram(sessionId) : null
    const isAgent = program !== null && program.reader !== 'shell' && program.reader !== 'other'
    const front = enter && isAgent ? await inFront(sessionId) : null
    await mirror.flush(sessionId)
    // No wait from here until it is typed.
    const screen = mirror.screen(sessionId)
    const rows = sends
      ? rowsBeforeEnter(mirror, sessionId, program?.reader ?? null)
      : askedRows(mirror, sessionId)
    if (isLate(until)) return NOT_TYPED_MESSAGE
    if (!screenMarks(rows).every(mark => seen.has(mark))) return NOT_TYPED_MESSAGE
    if (front?.agent && front.hasCursorInBox !== false && rows.length === 0) {
      return this.sendMessage(sessionId, input, front)
    }
    const refusal = this.write(sessionId, data, input)
    if (refusal !== null || !enter) return refusal
    if (isAgent) await this.untilDrawn(sessionId)
    await sleep(isAgent ? AGENT_GAP_MS : ENTER_GAP_MS)
    return this.enter(sessionId, input, { screen, pid: program?.pid })
  }

  /** What goes into an agent's input box goes as a chat's messages do. */
  private async sendMessage(
    sessionId: string,
    { data, allowed }: PhoneInput,
    front: InFront,
  ): Promise<string | null> {
    if (!allowed()) return REVOKED_MESSAGE
    try {
      return (await this.deps.typing.sendInLane(sessionId, data, front, { allowed })) ? null : NO_ENTER
    } catch (error) {
      if (error instanceof Refusal) return error.message
      throw error
    }
  }

  private async untilDrawn(sessionId: string): Promise<void> {
    const typedAt = Date.now()
    while (this.deps.mirror.lastOutputAt(sessionId) < typedAt && Date.now() - typedAt < DRAWN_MS) {
      await sleep(LOOK_MS)
    }
  }

  /** Presses Enter behind a text, unless something has come up that would take it. */
  private async enter(
    sessionId: string,
    input: PhoneInput,
    before: { screen: readonly string[]; pid: number | undefined },
  ): Promise<string | null> {
    const { terminals, mirror } = this.deps
    const front = await terminals.frontProgram(sessionId)
    await mirror.flush(sessionId)
    if (front && before.pid !== undefined && front.pid !== before.pid) {
      // The next Enter there would run it.
      if (front.reader === 'shell') terminals.writeInput(sessionId, CLEAR_LINE)
      return input.data.length <= KEYS_LENGTH ? null : NO_ENTER
    }
    const rows = rowsBeforeEnter(mirror, sessionId, front?.reader ?? null)
    const isSame = front?.reader === 'shell' || stoodThere(rows, before.screen, input.data)
    return isSame ? this.write(sessionId, ENTER, input) : NO_ENTER
  }

  private write(sessionId: string, data: string, { allowed }: PhoneInput): string | null {
    const { terminals, inputRefusal } = this.deps
    if (!allowed()) return REVOKED_MESSAGE
    return inputRefusal(sessionId) ?? (terminals.writeInput(sessionId, data) ? null : ENDED)
  }
}

/** Whether the rows were there before, but for a text that was typed since. */
function stoodThere(rows: readonly string[], before: readonly string[], typed: string): boolean {
  const text = rowWords(typed)
  const earlier = before.map(rowWords)
  return rows.map(rowWords).every(row => {
    if (earlier.includes(row) || text.includes(row)) return true
    // Behind the text, the next question may stand.
    const start = row.slice(0, row.length - text.length).trim()
    return row.endsWith(text) && earlier.some(words => words.startsWith(start))
  })
}
