import { setTimeout as sleep } from 'node:timers/promises'
import { encodePaste, encodeTerminalText } from '../../shared/text/terminal-input'
import type { TextPiece } from '../agent-programs/agent-program'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { rowsUnderLowestRule } from '../agent-programs/screen/input-box'
import { questionRegion, showsQuestion } from '../agent-programs/screen/question'
import { isMessageShown } from '../agent-programs/shown-conversation'
import { COMPUTER_WORD } from '../computer-word'
import { Refusal } from '../refusal'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import type { InFront, InFrontReader } from './in-front'
import type { Connections, Keyboard } from './keyboard'
import { ENTER } from './keys'
import { TextInBox, whatShows } from './text-in-box'

/** An Enter that comes right after a text would be taken for a part of it. */
const SUBMIT_DELAY_BASE_MS = 150
const SUBMIT_DELAY_PER_CHAR_MS = 0.02
const SUBMIT_DELAY_MAX_MS = 1500
/** An agent that hasn't taken in anything after so long is ending, or hangs. */
const UNREAD_MS = 10_000
/** One that has only started may draw its box long before it reads, as Codex does when it sets itself up. */
const STARTED_MS = 60_000

const SUBMIT_CONFIRM_MS = 3000
const SUBMIT_CONFIRM_POLL_MS = 250
/** Whoever ends right after it took a text was still seen with it gone. */
const TEXT_POLL_MS = 50
const SEEN_POLL_MS = 20
const SUBMIT_RETRIES = 2
/** A text that stands in the box for so long after Enter, though the agent prints again, was not sent by it. */
const ENTER_LOST_MS = 1000
/** An agent that prints nothing for so long after Enter hangs, and takes the text later. */
const UNREACTED_MS = 9000
/** An agent that draws its screen anew may show no box for so long. After that it has ended, or shows something else. */
const BOX_MISSING_MS = 2000

/** So long a shell may take to show what the agent before it didn't read. */
const LEFT_BEHIND_MS = 3000
const LEFT_BEHIND_POLL_MS = 50
const GIVE_UP_LINE = '\x03'
/** Commands that put a text into the input box. */
const LEAVES_TEXT = /^\s*\/(?:undo|redo|mention)\b/
/** After these, it is no wonder that the agent has ended. */
const ENDS_AGENT = /^\s*(?:[/:]|(?:exit|quit)\s*$)/i

export interface Typist {
  /** May become false at any moment. */
  allowed?: (() => boolean) | undefined
  /** Whether the screen asks something, which no text may answer. */
  asks?: ((terminalId: string) => boolean) | undefined
  /** Types and sends whatever is in front. */
  force?: boolean | undefined
  /** An agent that writes an answer queues the text. It gives that back when it is stopped, and loses it when it ends. */
  queues?: boolean | undefined
}

interface Tools {
  keyboard: Keyboard
  terminals: Pick<TerminalManager, 'endEscape' | 'typedAt'>
  mirror: Pick<
    TerminalMirror,
    | 'inputBox'
    | 'hasCursorInBox'
    | 'openedTitle'
    | 'keysBeforeEnter'
    | 'queueKey'
    | 'flush'
    | 'screen'
    | 'textUpToCursor'
    | 'asksQuestion'
    | 'bracketedPaste'
    | 'hasAtPrompt'
    | 'outputCount'
    | 'takesPastesSince'
    | 'messages'
  >
  inFront: Pick<InFrontReader, 'readAgain' | 'read'>
  reachesHost?: Connections['reachesHost']
  /** What part of the usual waits is taken. */
  pace?: number | undefined
}

/**
 * A text on its way into a terminal. It goes as a careful person would type it, who looks before each part of it and before
 * each Enter, and once more after that.
 */
export class TypedText {
  private readonly box: TextInBox
  private readonly pace: number
  private written = ''
  /** The box has shown the text. */
  private wasSeen = false
  /** The text may cover what tells of it. */
  private readonly queueKeyBefore: string | null | undefined
  /** How often the conversation showed the same text before. */
  private readonly shownBefore: number

  constructor(
    private readonly tools: Tools,
    private readonly terminalId: string,
    private readonly text: string,
    /** Who was just seen there. */
    private readonly front: InFront,
    private readonly typist: Typist = {},
  ) {
    const { agent } = front
    this.pace = tools.pace ?? 1
    this.box = new TextInBox(text, agent, () => agent && tools.mirror.inputBox(terminalId, agent))
    this.queueKeyBefore = agent && tools.mirror.queueKey(terminalId, agent)
    this.shownBefore = this.countShown()
  }

  /** Types the text and leaves it where it is. */
  async type(): Promise<void> {
    const { tools, terminalId, text } = this
    const { agent, hasCursorInBox, isFormer } = this.front
    if (text === '') return
    if (!agent) {
      const takesPaste = tools.mirror.bracketedPaste(terminalId) !== false
      tools.terminals.endEscape(terminalId, takesPaste)
      tools.keyboard.write(terminalId, encodeTerminalText(text, takesPaste))
      return
    }
    for (const [index, piece] of AGENT_PROGRAMS[agent]
      .piecesOf(text, isFormer ? null : hasCursorInBox)
      .entries()) {
      if (index > 0 && (await this.isCovered())) throw this.isSwallowed() ? this.swallowed() : interrupted()
      const before = tools.mirror.inputBox(terminalId, agent)?.typed
      tools.keyboard.write(terminalId, this.encode(piece))
      this.written += piece.text
      if (piece.as === 'picture') await this.hasRead(before)
    }
  }

  /** A picture is read before it shows. What is typed meanwhile would stand in front of it, and Enter leave it behind. */
  private async hasRead(before: string | undefined): Promise<void> {
    const { tools, terminalId, front } = this
    for (const end = performance.now() + UNREAD_MS * this.pace; performance.now() < end; ) {
      await sleep(TEXT_POLL_MS * this.pace)
      await tools.mirror.flush(terminalId)
      if (front.agent && tools.mirror.inputBox(terminalId, front.agent)?.typed !== before) return
    }
  }

  /** Sends the text that was typed. False when it surely was not sent. */
  async submit(): Promise<boolean> {
    await this.leaveTime()
    if (this.text === '') return this.enter()
    if (!(await this.isTakenIn())) return false
    for (let retries = 0; await this.enter(); retries++) {
      const fate = await this.fateInBox()
      if (fate === 'sent') return true
      if (fate === 'unknown' && !this.tools.keyboard.isConnected(this.terminalId)) throw lostMeanwhile()
      if (fate === 'unknown') throw endedMeanwhile('Look whether it has the text before you send it again.')
      // Somebody has gone on behind it.
      if (retries === SUBMIT_RETRIES || this.box.isFollowed()) return false
      console.warn(
        `[typing] a text still stands in the input box of ${this.terminalId}; pressing Enter again`,
      )
    }
    return false
  }

  /** Lets the program take the text in. What its box shows meanwhile may be covered afterwards. */
  private async leaveTime(): Promise<void> {
    const end = performance.now() + submitDelay(this.text.length) * this.pace
    for (let left = end - performance.now(); left > 0; left = end - performance.now()) {
      await sleep(Math.min(left, SEEN_POLL_MS * this.pace))
      this.wasSeen ||= this.box.isThere()
    }
  }

  /** Presses Enter for the text. Presses nothing and answers false when something else than the input box would take it. */
  async enter(): Promise<boolean> {
    const { keyboard } = this.tools
    await keyboard.settleAfterEscape(this.terminalId)
    if (await this.isCovered()) return false
    if (this.typist.allowed?.() === false) throw revoked()
    const [first, ...more] = this.keysBeforeEnter()
    keyboard.write(this.terminalId, first ?? this.sendKey())
    if (first === undefined) return true
    for (const key of more) {
      await sleep(SUBMIT_DELAY_BASE_MS * this.pace)
      if (await this.isCovered()) return false
      keyboard.write(this.terminalId, key)
    }
    const end = performance.now() + UNREAD_MS * this.pace
    do {
      if (performance.now() > end) return false
      await sleep(SUBMIT_DELAY_BASE_MS * this.pace)
      await this.tools.mirror.flush(this.terminalId)
    } while (this.keysBeforeEnter().length > 0)
    return this.enter()
  }

  private keysBeforeEnter(): readonly string[] {
    const { agent } = this.front
    if (!agent || this.typist.force) return []
    return this.tools.mirror.keysBeforeEnter(this.terminalId, agent, this.sendKey() !== ENTER)
  }

  /** The text stands in the input box. */
  isLeft(): boolean {
    return this.box.holdsAny()
  }

  /** The agent shows the text among its messages, once more than before. */
  isInConversation(): boolean {
    return !this.isLeft() && this.countShown() > this.shownBefore
  }

  private sendKey(): string {
    const { agent } = this.front
    if (!this.typist.queues) return ENTER
    const now = agent && this.tools.mirror.queueKey(this.terminalId, agent)
    return (now === undefined ? this.queueKeyBefore : now) ?? ENTER
  }

  private encode({ text, as }: TextPiece): string {
    const takesPaste = !this.typist.force || this.tools.mirror.bracketedPaste(this.terminalId) !== false
    return as !== 'keys' && takesPaste ? encodePaste(text) : encodeTerminalText(text, false)
  }

  /** Whether something else would take the next key. Throws when the agent has ended. No wait may follow before that key. */
  private async isCovered(): Promise<boolean> {
    const { force } = this.typist
    const now = await this.tools.inFront.readAgain(this.terminalId, this.front)
    if (this.written !== '' && !this.tools.keyboard.isConnected(this.terminalId)) throw lostMeanwhile()
    if (force) return false
    if (now === 'gone' && this.front.agent) throw await this.takeBack()
    return (now === 'covered' && this.front.agent !== null) || this.showsOther()
  }

  /** As the screen is now. Where the cursor doesn't tell, the words do. */
  private showsOther(): boolean {
    return this.hasCursor() === null ? this.asksInPlaceOfBox() : !this.hasCursor()
  }

  private hasCursor(): boolean | null {
    const { agent } = this.front
    return agent && this.tools.mirror.hasCursorInBox(this.terminalId, agent)
  }

  /** The words of a question may be those of the text itself, as long as that still stands in the box. */
  private asksInPlaceOfBox(): boolean {
    const { mirror } = this.tools
    if (!mirror.asksQuestion(this.terminalId)) return false
    if (!this.box.fillsBox()) return true
    const underBox = rowsUnderLowestRule(mirror.screen(this.terminalId)) ?? []
    return showsQuestion(questionRegion(underBox))
  }

  /** Waits for a program that is slow to take the text: it would take an Enter with it. False when it takes in nothing. */
  private async isTakenIn(): Promise<boolean> {
    const typedAt = performance.now()
    let hasAsked = false
    for (;;) {
      await this.tools.mirror.flush(this.terminalId)
      if (!this.box.isKnown() || this.box.isThere()) return true
      const age = performance.now() - typedAt
      if (age >= SUBMIT_DELAY_MAX_MS && !hasAsked) {
        hasAsked = true
        // An Enter that follows the text into nowhere would make it look sent.
        const isAnswered = await this.tools.reachesHost?.(this.terminalId)
        if (isAnswered === false) throw new Refusal('remote_disconnected', NO_ANSWER)
        continue
      }
      // Agents show some texts in other words.
      if (age >= SUBMIT_DELAY_MAX_MS && !this.box.isUntouched()) return true
      const hasStarted = Date.now() - this.tools.mirror.takesPastesSince(this.terminalId) >= STARTED_MS
      if (age >= UNREAD_MS && hasStarted) return false
      if (await this.isCovered()) {
        if (this.isSwallowed()) throw this.swallowed()
        if (!this.wasSeen) throw this.unseen()
        return false
      }
      await sleep(TEXT_POLL_MS * this.pace)
    }
  }

  /** Once something else has the keys: the box is still in sight, and shows nothing of the text. */
  private isSwallowed(): boolean {
    return this.box.isDrawn() && this.box.isUntouched()
  }

  private swallowed(): Refusal {
    const message = `${this.whatOpened()} took the keyboard in the agent’s terminal while the text was typed, and the text with it: the input box there shows nothing of it. Nothing was sent. Close that first, then send it again.`
    return new Refusal('awaiting_input', message)
  }

  /** What stands in place of the box hides whether that got the text before. */
  private unseen(): Refusal {
    const message = `${this.whatOpened()} took the place of the agent’s input box just as the text was typed. Whether the text stands there can’t be told, so look before you send it again.`
    return new Refusal(UNSEEN, message)
  }

  private whatOpened(): string {
    const { agent } = this.front
    const title = agent && this.tools.mirror.openedTitle(this.terminalId, agent)
    return title ? `“${title}”` : 'Something else'
  }

  /**
   * After an Enter: the text is sent when two looks in a row don't find it, and the agent was still there at one of them.
   * One that has ended since may not have read the Enter.
   */
  private async fateInBox(): Promise<'sent' | 'stays' | 'unknown'> {
    const { box, pace, terminalId } = this
    const { mirror } = this.tools
    const pressedAt = Date.now()
    const printedBefore = mirror.outputCount(terminalId)
    let reactedAt: number | undefined
    const isKnown = box.isKnown()
    let looksWithout = 0
    let isEnterLost = false
    const mayEnd = ENDS_AGENT.test(this.text)
    let isAgentThere = mayEnd
    for (;;) {
      await mirror.flush(terminalId)
      const age = Date.now() - pressedAt
      const asks = mirror.asksQuestion(terminalId)
      // With a question in place of the box, the text is found in the conversation above it.
      if (box.holdsAny() && !this.showsOther()) {
        // An agent that has ended leaves its box behind.
        if (!(await this.isReading())) return mayEnd ? 'sent' : 'unknown'
        // The agent has said that it doesn't take it so.
        if (this.keysBeforeEnter().length > 0) return 'stays'
        looksWithout = 0
        isAgentThere = mayEnd
        if (mirror.outputCount(terminalId) !== printedBefore) reactedAt ??= Date.now()
        const sinceReaction = reactedAt === undefined ? 0 : Date.now() - reactedAt
        isEnterLost ||= sinceReaction >= ENTER_LOST_MS * pace
        if (sinceReaction >= SUBMIT_CONFIRM_MS * pace) return 'stays'
        if (reactedAt === undefined && age >= UNREACTED_MS * pace) throw await this.unreacted()
      } else if (isEnterLost && (asks || this.showsOther())) {
        // The question may only hide the text.
        return this.isInConversation() ? 'sent' : 'stays'
      } else if (isKnown && !asks && !box.isDrawn() && age < BOX_MISSING_MS * pace) {
        looksWithout = 0
      } else {
        isAgentThere ||= await this.isReading()
        if (++looksWithout === 2) {
          if (this.isReplaced()) throw new Refusal(UNSEEN, REPLACED)
          return isAgentThere ? 'sent' : 'unknown'
        }
      }
      await sleep((looksWithout === 0 ? TEXT_POLL_MS : SUBMIT_CONFIRM_POLL_MS) * pace)
    }
  }

  /** Enter has put something else into the box, as from a list. In place of the box, the marked row of a menu looks like a text. */
  private isReplaced(): boolean {
    const holdsOther = this.box.holdsOther() && !this.showsOther()
    return holdsOther && !LEAVES_TEXT.test(this.text) && !this.isInConversation()
  }

  private countShown(): number {
    const { agent } = this.front
    const shown = agent ? this.tools.mirror.messages(this.terminalId, agent) : []
    return shown.filter(message => isMessageShown(message, this.text)).length
  }

  private async unreacted(): Promise<Refusal> {
    const { keyboard, reachesHost } = this.tools
    const isReached =
      keyboard.isConnected(this.terminalId) && (await reachesHost?.(this.terminalId)) !== false
    return isReached ? new Refusal(UNSEEN, NOT_REACTING) : lostMeanwhile()
  }

  /** The agent is still there, and takes texts: one that is ending does no longer. */
  private async isReading(): Promise<boolean> {
    const { inFront, mirror } = this.tools
    if (!this.front.agent || this.typist.force) return true
    const now = await inFront.readAgain(this.terminalId, this.front)
    return now === 'same' || (now === 'covered' && mirror.bracketedPaste(this.terminalId) !== false)
  }

  /** Answers what to tell whoever wanted the text typed, of which an agent that has ended read nothing. */
  private async takeBack(): Promise<Refusal> {
    // Another command may come before the shell, and take any time.
    await Promise.race([this.clearLeft(), sleep(LEFT_BEHIND_MS)])
    return endedMeanwhile('Nothing was sent.')
  }

  /**
   * A shell reads what the agent before it didn't, and the person's next Enter would run that. Looks for it until it is cleared,
   * somebody types, or a prompt has stood there without it for a while.
   */
  private async clearLeft(): Promise<void> {
    const { terminalId, written } = this
    const { terminals, mirror, inFront, keyboard } = this.tools
    const lastLine = written.trimEnd().split('\n').at(-1)!
    const typedAt = terminals.typedAt(terminalId)
    const isUntyped = () => terminals.typedAt(terminalId) === typedAt
    let wasLeft = false
    let promptAt = Number.POSITIVE_INFINITY
    for (let seen = -1; lastLine !== '' && isUntyped(); await sleep(LEFT_BEHIND_POLL_MS)) {
      const printed = mirror.outputCount(terminalId)
      const isLastLook = performance.now() - promptAt >= LEFT_BEHIND_MS
      if (printed === seen && !wasLeft && !isLastLook) continue
      seen = printed
      const { agent, program, isShell, isAtPrompt } = await inFront.read(terminalId)
      const hasBegun = mirror.takesPastesSince(terminalId) > typedAt
      // It is back, or another one has come. Otherwise it has only left its screen.
      if (agent && program !== null && (hasBegun || program === this.front.program)) return
      // At an empty prompt, the key does no harm.
      const isLeft = isShell
        ? whatShows(mirror.textUpToCursor(terminalId)).endsWith(whatShows(lastLine))
        : mirror.hasAtPrompt(terminalId, lastLine, mirror.bracketedPaste(terminalId)) === true
      // Between two commands, the shell is there for a moment, and the key would end the second. Most shells tell of their prompt.
      if (isLeft && (hasBegun || wasLeft) && isUntyped()) return keyboard.write(terminalId, GIVE_UP_LINE)
      wasLeft = isLeft
      if (!isAtPrompt && !hasBegun) promptAt = Number.POSITIVE_INFINITY
      else if (isLastLook && !isLeft) return
      else promptAt = Math.min(promptAt, performance.now())
    }
  }
}

/** The code for a text that may stand in the input box, or may have been taken by something else. */
export const UNSEEN = 'unseen'

const NO_ANSWER =
  'The host does not answer, so nothing was sent. The text may still appear in the input box there: look before you send it again.'

const REPLACED =
  'Another text stands in the agent’s input box now. Look whether the agent has yours before you send it again.'

const NOT_REACTING =
  'The agent does not react at the moment. It has the message and will take it once it goes on: look before you send it again.'

function endedMeanwhile(advice: string): Refusal {
  return new Refusal('agent_ended', `The agent in this session ended while the text was typed. ${advice}`)
}

function lostMeanwhile(): Refusal {
  const message =
    'The connection to the host dropped while the text was typed. Look whether the agent there has it before you send it again.'
  return new Refusal('remote_disconnected', message)
}

function interrupted(): Refusal {
  const message =
    'Something else took the keyboard in the agent’s terminal while the text was typed, so only its beginning stands in the input box there. Nothing was sent.'
  return new Refusal('awaiting_input', message)
}

export function revoked(): Refusal {
  return new Refusal('revoked', `This device was disconnected from the ${COMPUTER_WORD}.`)
}

function submitDelay(length: number): number {
  return Math.min(SUBMIT_DELAY_BASE_MS + SUBMIT_DELAY_PER_CHAR_MS * length, SUBMIT_DELAY_MAX_MS)
}
