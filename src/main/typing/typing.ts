import { setTimeout as sleep } from 'node:timers/promises'
import type { AgentKind } from '../../shared/agents'
import { cleanTerminalText } from '../../shared/text/terminal-input'
import type { SessionRecords } from '../records/session-records'
import { Refusal } from '../refusal'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import type { NoteApiInput } from './input-log/api-input-log'
import { Keyboard, shellExited, type Typist } from './keyboard'
import { ENTER, ESCAPE, resolveKey } from './keys'
import { type Reader, readerIn, readPromptBox } from './reader'
import { PTY_START_TIMEOUT_MS, type TerminalStarts } from './terminal-starts'
import { TypingLanes } from './typing-lanes'

const KEY_GAP_MS = 60
export const MAX_TEXT_LENGTH = 100_000

export interface TypingInput {
  text?: string | undefined
  /** Pressed after the text: names, or single characters. */
  keys?: readonly string[] | undefined
  /** Whether Enter sends the text; it does unless this is false. */
  submit?: boolean | undefined
  /** Types the text even into a question. */
  force?: boolean | undefined
}

/** What was typed into a terminal since the last Enter, as far as the keys tell. */
export type PendingInputReader = (terminalId: string) => { text: string; uncertain: boolean }

interface TypingDependencies {
  records: SessionRecords
  starts: TerminalStarts
  terminals: Pick<TerminalManager, 'events' | 'writeInput' | 'escapedAt' | 'hasTerminal' | 'foregroundAgent'>
  mirror: TerminalMirror
  pendingInput: PendingInputReader
  noteApiInput: NoteApiInput
}

/**
 * Types for everybody but the person at the terminal: one after another, never into a question, and knowing whether the
 * text was sent.
 */
export class Typing {
  private readonly lanes = new TypingLanes()
  private readonly keyboard: Keyboard
  /** Terminals in which what was typed here still waits for its Enter, with all that stood typed there then. */
  private readonly unfinished = new Map<string, string>()

  constructor(private readonly deps: TypingDependencies) {
    this.keyboard = new Keyboard(deps.terminals, deps.mirror)
    deps.terminals.events.on('exited', id => this.unfinished.delete(id))
  }

  /** For whoever presses keys of their own: nobody else types until the work is done. */
  readonly inTypingLane = <Result>(terminalId: string, work: () => Promise<Result>): Promise<Result> =>
    this.lanes.run(terminalId, work)

  readonly isTyping = (terminalId: string): boolean => this.lanes.isBusy(terminalId)

  /** Types for an agent or a script. Answers false when the text surely was not sent. */
  readonly typeForClient = async (
    sessionId: string,
    input: TypingInput & { client?: string; caller?: string },
  ): Promise<boolean> => {
    const at = Date.now()
    const isSubmitted = await this.typeInTurn(sessionId, input, { asks: this.asks, staysApart: true })
    const isMessage = input.text?.trim() && input.submit !== false && !input.force
    if (isMessage && isSubmitted) this.deps.noteApiInput(sessionId, input.text!, input, at)
    return isSubmitted
  }

  /** Types a message of the person's, which the chat sends. */
  readonly typeForChat = (sessionId: string, text: string, allowed?: () => boolean): Promise<boolean> =>
    this.typeAndSubmit(sessionId, { text }, allowed, id => this.deps.mirror.asksQuestion(id))

  /** Answers false when the text surely stands in the agent's input box unsent. */
  readonly typeAndSubmit = async (
    sessionId: string,
    input: TypingInput,
    allowed?: () => boolean,
    asks = this.asks,
  ): Promise<boolean> => this.typeInTurn(sessionId, input, { allowed, asks })

  /** Types one line into a loop's terminal, which belongs to no session. */
  readonly typeIntoLoop = (
    terminalId: string,
    text: string,
    agent: AgentKind,
  ): Promise<'submitted' | 'busy' | 'gone' | 'stuck'> =>
    this.inTypingLane(terminalId, async () => {
      const { mirror, noteApiInput } = this.deps
      if (!this.isRunning(terminalId)) return 'gone'
      await mirror.flush(terminalId)
      // What a person has begun would go out with it.
      if (readPromptBox(mirror, terminalId, agent)?.typed.trim()) return 'busy'
      const line = cleanTerminalText(text).replace(/\n+/g, ' ')
      const at = Date.now()
      try {
        const box = await this.keyboard.type(terminalId, line, agent)
        if (!(await this.keyboard.submit(terminalId, line, box))) return 'stuck'
      } catch (error) {
        if (!this.isRunning(terminalId)) return 'gone'
        throw error
      }
      noteApiInput(terminalId, line, { client: 'autocron' }, at)
      return 'submitted'
    })

  private readonly asks = (terminalId: string): boolean => this.deps.mirror.showsAwaitingInput(terminalId)

  private async typeInTurn(sessionId: string, input: TypingInput, typist: SessionTypist): Promise<boolean> {
    this.deps.records.requireSession(sessionId)
    const checked = checkInput(input)
    return this.inTypingLane(sessionId, async () => {
      const isSent = await this.typeAndSubmitNow(sessionId, checked, { ...typist, force: input.force })
      if (isSent && endsText(checked)) this.unfinished.delete(sessionId)
      else this.unfinished.set(sessionId, this.deps.pendingInput(sessionId).text)
      return isSent
    })
  }

  private async typeAndSubmitNow(
    sessionId: string,
    { text, keys, submit }: CheckedInput,
    typist: SessionTypist,
  ): Promise<boolean> {
    const { records, starts, mirror } = this.deps
    // It may have been closed while others typed.
    records.requireSession(sessionId)
    if (!(await starts.waitForPty(sessionId, PTY_START_TIMEOUT_MS))) {
      throw new Refusal('not_started', 'The terminal for this session is not running.')
    }
    if (mirror.hasExited(sessionId)) throw shellExited()
    // Looks first while a text waits for an Enter among the keys.
    let enter = () => this.keyboard.press(sessionId, ENTER).then(() => true)

    if (text !== undefined) {
      const reader = await this.readerOf(sessionId)
      if (text !== '' && typist.staysApart && !typist.force) await this.refuseToMix(sessionId, reader)
      const box = await this.keyboard.type(sessionId, text, reader, typist)
      // The keys were meant for what follows the message.
      if (submit && !(await this.keyboard.submit(sessionId, text, box, typist))) return false
      if (!submit) enter = () => this.keyboard.enter(sessionId, box, typist)
    }
    for (const key of keys) {
      await sleep(KEY_GAP_MS)
      if (key !== ENTER) await this.keyboard.press(sessionId, key)
      else if (!(await enter())) return false
    }
    return true
  }

  private async refuseToMix(sessionId: string, reader: Reader): Promise<void> {
    const { mirror, pendingInput } = this.deps
    await mirror.flush(sessionId)
    const { text, uncertain } = pendingInput(sessionId)
    // Nobody has typed since.
    if (this.unfinished.get(sessionId) === text || this.asks(sessionId)) return
    // What stands in a box may also be the agent's own words.
    const wasTyped = text.trim() !== '' || uncertain
    const stands =
      reader === 'shell'
        ? isAtPrompt(text.trim(), mirror.screen(sessionId))
        : readPromptBox(mirror, sessionId, reader)?.typed.trim()
    if (!wasTyped || !stands) return
    const message =
      'A text stands there already, and both would go out as one. If it is yours, send it with keys ["enter"] or clear it with ["ctrl-u"]. Otherwise the person is typing: wait until it is gone, or pass force: true to add yours.'
    throw new Refusal('input_busy', message)
  }

  private isRunning(terminalId: string): boolean {
    const { terminals, mirror } = this.deps
    return terminals.hasTerminal(terminalId) && !mirror.hasExited(terminalId)
  }

  private async readerOf(sessionId: string): Promise<Reader> {
    const { terminals, records } = this.deps
    const reader = readerIn(await terminals.foregroundAgent(sessionId))
    return reader ?? records.findSession(sessionId)?.session.cliToolName ?? null
  }
}

interface SessionTypist extends Typist {
  /** Doesn't add to what the person has begun to type. */
  staysApart?: boolean
}

interface CheckedInput {
  text: string | undefined
  /** As the terminal gets them. */
  keys: string[]
  submit: boolean
}

function checkInput({ text, keys = [], submit = true }: TypingInput): CheckedInput {
  const resolvedKeys = keys.map(resolveKey)
  const clean = text === undefined ? undefined : cleanTerminalText(text)
  // Where nothing is left, it was a key that was meant, and no Enter.
  const hasText = clean !== undefined && (clean !== '' || text === '')
  if (!hasText && resolvedKeys.length === 0) {
    throw new Refusal('bad_request', 'Provide text, keys, or both.')
  }
  if (text !== undefined && text.length > MAX_TEXT_LENGTH) throw tooLarge('text')
  // Blank lines at the start would hide the rest from whoever reads only the first row of a box.
  const typed = hasText && submit ? clean.replace(/^\s*\n|\n+$/g, '') : clean
  return { text: hasText ? typed : undefined, keys: resolvedKeys, submit }
}

/** After Escape, the box holds what the agent has put back there. */
function endsText({ text, keys, submit }: CheckedInput): boolean {
  const last = keys.at(-1) ?? (submit ? ENTER : text)
  return last === ENTER || last === ESCAPE
}

/**
 * Keys that an earlier program took were typed as well, but the shell doesn't show them behind its prompt. What it
 * suggests may follow.
 */
function isAtPrompt(typed: string, screen: readonly string[]): boolean {
  return typed !== '' && screen.at(-1)?.includes(` ${typed}`) === true
}

export function tooLarge(what: string): Refusal {
  return new Refusal('too_large', `${what} is limited to ${MAX_TEXT_LENGTH} characters.`)
}
