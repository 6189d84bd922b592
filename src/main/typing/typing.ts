import { setTimeout as sleep } from 'node:timers/promises'
import { AGENT_KINDS } from '../../shared/agents'
import { cleanTerminalText } from '../../shared/text/terminal-input'
import type { SessionRecords } from '../records/session-records'
import { Refusal } from '../refusal'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import { type InFront, type InFrontReader, type PendingInputReader, whyNotType } from './in-front'
import type { NoteApiInput } from './input-log/api-input-log'
import { type Connections, Keyboard, shellExited } from './keyboard'
import { ENTER, ESCAPE, resolveKey } from './keys'
import { PTY_START_TIMEOUT_MS, type TerminalStarts } from './terminal-starts'
import { revoked, TypedText, type Typist, UNSEEN } from './typed-text'
import { TypingLanes } from './typing-lanes'

const KEY_GAP_MS = 60
/** So long a message waits for an answer to be written. Many clients give up after a minute. */
const ANSWER_AWAITED_MS = 30_000
const ANSWER_LOOK_MS = 300
export const MAX_TEXT_LENGTH = 100_000
const WITHOUT_TABS =
  'The shell there takes tabs for keys, so the text arrived without them. What needs them, such as a Makefile, has to be written in another way.'

export interface TypingInput {
  text?: string | undefined
  /** Pressed after the text: names, or single characters. */
  keys?: readonly string[] | undefined
  /** Whether Enter sends the text; it does unless this is false. */
  submit?: boolean | undefined
  /** Types the text whoever reads it, and whatever stands there. */
  force?: boolean | undefined
}

/** Who types, and what for. */
interface SessionTypist extends Typist {
  /** The text makes sense to an agent only. */
  forAgent?: boolean | undefined
  /** Goes on with what the same client has typed and not sent; nobody else does. */
  client?: string | undefined
  /** Fires when whoever asked has gone. They will ask again. */
  signal?: AbortSignal | undefined
  /** Told what of the text is lost, if anything. */
  onLoss?: ((note: string) => void) | undefined
  /** The text goes behind what stands there already, and only as one paste. */
  adds?: boolean | undefined
}

interface TypingDependencies extends Connections {
  records: SessionRecords
  starts: TerminalStarts
  terminals: Pick<
    TerminalManager,
    'events' | 'writeInput' | 'holdKeys' | 'escapedAt' | 'endEscape' | 'typedAt' | 'hasTerminal'
  >
  mirror: TerminalMirror
  inFront: InFrontReader
  pendingInput: PendingInputReader
  noteApiInput: NoteApiInput
  pace?: number | undefined
}

/**
 * Types for everybody but the person at the terminal: one after another, only where it makes sense, and knowing whether
 * the text was sent.
 */
export class Typing {
  private readonly lanes = new TypingLanes()
  private readonly keyboard: Keyboard
  private readonly chat: SessionTypist = {
    forAgent: true,
    asks: id => this.deps.mirror.asksQuestion(id),
  }
  /** Texts that were typed here and wait for their Enter, with all that stood typed there then. */
  private readonly drafts = new Map<string, { client: string | undefined; text: string }>()
  /** Of these, what was typed for an agent last. */
  private readonly left = new Map<string, { client: string | undefined; typed: TypedText }>()

  constructor(private readonly deps: TypingDependencies) {
    this.keyboard = new Keyboard(deps.terminals, deps.pace, deps)
    deps.terminals.events.on('exited', id => {
      this.drafts.delete(id)
      this.left.delete(id)
    })
  }

  /** For whoever presses keys of their own: nobody else types until the work is done. */
  readonly inTypingLane = <Result>(terminalId: string, work: () => Promise<Result>): Promise<Result> =>
    this.lanes.run(terminalId, work)

  readonly isTyping = (terminalId: string): boolean => this.lanes.isBusy(terminalId)

  /** As the screen looks, which an agent may have left behind. */
  readonly seemsToWriteAnswer = (sessionId: string): boolean =>
    AGENT_KINDS.some(agent => this.deps.mirror.queueKey(sessionId, agent))

  /** Resolves once no agent there writes an answer that an Enter would cut off, or with false after a while. */
  readonly answerWritten = async (sessionId: string, signal?: AbortSignal): Promise<boolean> => {
    const { terminals, inFront, mirror, pace = 1 } = this.deps
    const end = performance.now() + ANSWER_AWAITED_MS * pace
    while (terminals.hasTerminal(sessionId) && performance.now() < end && !signal?.aborted) {
      const { agent } = await inFront.read(sessionId)
      if (!agent || !mirror.queueKey(sessionId, agent)) return true
      await sleep(ANSWER_LOOK_MS * pace)
    }
    return false
  }

  /** Types for an agent or a script. Answers false when the text surely was not sent. */
  readonly typeForClient = async (
    sessionId: string,
    {
      signal,
      queues,
      onLoss,
      ...input
    }: TypingInput & { client?: string; caller?: string } & Pick<
        SessionTypist,
        'signal' | 'queues' | 'onLoss'
      >,
  ): Promise<boolean> => {
    const at = Date.now()
    const client = JSON.stringify([input.client, input.caller])
    const isSubmitted = await this.type(sessionId, input, { client, signal, queues, onLoss })
    if (isMessage(input) && isSubmitted) this.deps.noteApiInput(sessionId, input.text!, input, at)
    return isSubmitted
  }

  /** Types a message of the person's, which the chat sends. */
  readonly typeForChat = (sessionId: string, text: string, allowed?: () => boolean): Promise<boolean> =>
    this.type(sessionId, { text }, { ...this.chat, allowed })

  /** Leaves a draft of the person's in the agent's input box. */
  readonly leaveDraft = async (sessionId: string, text: string, allowed?: () => boolean): Promise<void> => {
    await this.type(sessionId, { text, submit: false }, { ...this.chat, allowed })
  }

  /**
   * Sends a text to the agent whose input box was just seen in front, for whoever has the typing lane. No wait may come between
   * the look and this. Answers false when it surely was not sent.
   */
  readonly sendInLane = async (
    terminalId: string,
    text: string,
    front: InFront,
    typist: Typist,
  ): Promise<boolean> => {
    const releaseKeys = this.deps.terminals.holdKeys(terminalId)
    try {
      const typed = new TypedText({ ...this.deps, keyboard: this.keyboard }, terminalId, text, front, typist)
      await typed.type()
      return await typed.submit()
    } finally {
      releaseKeys()
    }
  }

  /** Leaves a comment of the person's where they can read it once more and send it. */
  readonly leaveComment = async (sessionId: string, text: string): Promise<void> => {
    await this.type(sessionId, { text, submit: false }, { adds: true })
  }

  /** Answers false when the text surely stands in the agent's input box unsent. */
  readonly type = async (
    sessionId: string,
    input: TypingInput,
    typist: SessionTypist = {},
  ): Promise<boolean> => {
    this.deps.records.requireSession(sessionId)
    const checked = checkInput(input)
    return this.inTypingLane(sessionId, async () => {
      const isSent = await this.typeNow(sessionId, checked, { ...typist, force: input.force })
      if (isSent && endsText(checked)) this.drafts.delete(sessionId)
      else this.drafts.set(sessionId, { client: typist.client, text: this.deps.pendingInput(sessionId).text })
      return isSent
    })
  }

  /** Types one line into a loop's terminal, which belongs to no session. Answers false when it surely was not sent. */
  readonly typeIntoLoop = (terminalId: string, text: string): Promise<boolean> =>
    this.inTypingLane(terminalId, async () => {
      const { terminals, noteApiInput } = this.deps
      if (!terminals.hasTerminal(terminalId)) throw notStarted()
      const line = cleanTerminalText(text).replace(/\n+/g, ' ')
      const at = Date.now()
      const isSent = await this.typeText(
        terminalId,
        { text: line, keys: [], submit: true },
        { forAgent: true },
      )
      if (isSent) noteApiInput(terminalId, line, { client: 'autocron' }, at)
      return isSent
    })

  private async typeNow(sessionId: string, input: CheckedInput, typist: SessionTypist): Promise<boolean> {
    const { records, starts } = this.deps
    if (typist.signal?.aborted) throw clientLeft()
    // It may have been closed while others typed.
    records.requireSession(sessionId)
    if (!(await starts.waitForPty(sessionId, PTY_START_TIMEOUT_MS))) throw notStarted()
    return this.typeText(sessionId, input, typist)
  }

  private async typeText(
    terminalId: string,
    { text, keys, submit }: CheckedInput,
    typist: SessionTypist,
  ): Promise<boolean> {
    const { terminals, mirror } = this.deps
    if (mirror.hasExited(terminalId)) throw shellExited()
    this.keyboard.checkConnection(terminalId)
    const left = this.left.get(terminalId)
    this.left.delete(terminalId)
    const isForLeft =
      text === undefined && keys.length === 1 && left?.client === typist.client && !typist.force
    // Looks first while a text waits for an Enter among the keys.
    let enter = () =>
      left && isForLeft
        ? this.sendLeft(terminalId, left.typed, typist)
        : this.keyboard.press(terminalId, ENTER).then(() => true)

    if (text !== undefined) {
      await this.keyboard.settleAfterEscape(terminalId)
      const releaseKeys = terminals.holdKeys(terminalId)
      try {
        const front = await this.lookFirst(terminalId, text, typist)
        // Each of its lines would be a command, or an answer.
        if (typist.adds && !(mirror.bracketedPaste(terminalId) ?? front.agent)) throw takesNoPaste()
        const whole = typist.adds && front.holdsText ? `\n\n${text}` : text
        const typed = new TypedText(
          { ...this.deps, keyboard: this.keyboard },
          terminalId,
          whole,
          front,
          typist,
        )
        await typed.type()
        if (front.losesTabs && text.includes('\t')) typist.onLoss?.(WITHOUT_TABS)
        if (front.agent && text !== '') this.left.set(terminalId, { client: typist.client, typed })
        // The keys were meant for what follows the message.
        if (submit && !(await typed.submit())) return false
        if (submit) this.left.delete(terminalId)
        else enter = () => typed.enter()
      } finally {
        releaseKeys()
      }
    }
    for (const key of keys) {
      await sleep(KEY_GAP_MS)
      if (key !== ENTER) await this.keyboard.press(terminalId, key)
      else if (!(await enter())) return false
      else this.left.delete(terminalId)
    }
    return true
  }

  /** For an Enter that was meant for a text in the agent's input box. A question may stand there by now. */
  private async sendLeft(terminalId: string, typed: TypedText, typist: SessionTypist): Promise<boolean> {
    await this.lookFirst(terminalId, '', typist)
    if (typed.isLeft()) return typed.enter()
    if (typed.isInConversation()) return true
    throw new Refusal(UNSEEN, NO_LONGER_THERE)
  }

  /** Throws when the text must not be typed there. No wait may follow before it is. */
  private async lookFirst(terminalId: string, text: string, typist: SessionTypist): Promise<InFront> {
    const { inFront, mirror, pendingInput, starts } = this.deps
    const front = typist.force
      ? await inFront.read(terminalId)
      : await starts.readerOnceStarted(terminalId, false)
    if (typist.signal?.aborted) throw clientLeft()
    if (typist.allowed?.() === false) throw revoked()
    if (typist.force) return front
    const draft = this.drafts.get(terminalId)
    const refusal = whyNotType(front, {
      text,
      asksYesOrNo: !front.agent && mirror.asksYesOrNo(terminalId),
      forAgent: typist.forAgent,
      asks: typist.asks ? typist.asks(terminalId) : mirror.showsAwaitingInput(terminalId),
      opened: front.agent && mirror.openedTitle(terminalId, front.agent),
      // An Enter alone sends what stands there.
      continues:
        text === '' ||
        typist.adds ||
        (draft !== undefined &&
          typist.client !== undefined &&
          draft.client === typist.client &&
          draft.text === pendingInput(terminalId).text),
    })
    if (refusal) throw refusal
    return front
  }
}

/** Whether the agent is to hear a text now. */
export const isMessage = ({ text, submit, force }: TypingInput): boolean =>
  Boolean(text?.trim()) && submit !== false && !force

interface CheckedInput {
  text: string | undefined
  /** As the terminal gets them. */
  keys: string[]
  submit: boolean
}

function checkInput({ text, keys = [], submit = true }: TypingInput): CheckedInput {
  const resolvedKeys = keys.map(resolveKey)
  const clean = text === undefined ? undefined : checkText('text', text)
  if (clean === undefined && resolvedKeys.length === 0) {
    throw new Refusal('bad_request', 'Provide text, keys, or both.')
  }
  // Blank lines at the start would hide the rest from whoever reads only the first row of a box.
  return { text: submit ? clean?.replace(/^\s*\n|(?<!\n)\n+$/g, '') : clean, keys: resolvedKeys, submit }
}

/** The text as it can be typed. `what` is its name in the request. */
export function checkText(what: string, text: string): string {
  if (text.length > MAX_TEXT_LENGTH) throw tooLarge(what)
  const clean = cleanTerminalText(text)
  // An Enter for it would send what stands there.
  if (clean !== '' || text === '') return clean
  const message = `${what} holds nothing but control characters. Those are keys: pass them as keys, such as ["ctrl-c"].`
  throw new Refusal('bad_request', message)
}

/** After Escape, the box holds what the agent has put back there. */
function endsText({ text, keys, submit }: CheckedInput): boolean {
  const last = keys.at(-1) ?? (submit ? ENTER : text)
  return last === ENTER || last === ESCAPE
}

const NO_LONGER_THERE =
  'The text no longer stands in the agent’s input box. Look whether the agent has it before you send it again.'

function notStarted(): Refusal {
  return new Refusal('not_started', 'The terminal for this session is not running.')
}

function takesNoPaste(): Refusal {
  return new Refusal('no_paste', 'The program in this session takes no text of several lines.')
}

function clientLeft(): Refusal {
  return new Refusal('client_left', 'Whoever asked for this has gone, so nothing was typed.')
}

export function tooLarge(what: string): Refusal {
  return new Refusal('too_large', `${what} is limited to ${MAX_TEXT_LENGTH} characters.`)
}
