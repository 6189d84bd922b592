import { setTimeout as sleep } from 'node:timers/promises'
import type { AgentKind } from '../../shared/agents'
import { encodeTerminalText } from '../../shared/text/terminal-input'
import { rowsUnderLowestRule } from '../agent-programs/screen/input-box'
import { questionRegion, showsQuestion } from '../agent-programs/screen/question'
import { Refusal } from '../refusal'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import { ENTER, ESCAPE } from './keys'
import { TextInBox } from './text-in-box'

/** A program takes Escape and a key that follows sooner as one key. */
const ESCAPE_SETTLE_MS = 600

/** An Enter that comes right after a text would be taken for a part of it. */
const SUBMIT_DELAY_BASE_MS = 150
const SUBMIT_DELAY_PER_CHAR_MS = 0.02
const SUBMIT_DELAY_MAX_MS = 1500

const SUBMIT_CONFIRM_MS = 3000
const SUBMIT_CONFIRM_POLL_MS = 250
const SUBMIT_RETRIES = 2
/** A text that stands in the box for so long after Enter was not sent by it. */
const ENTER_LOST_MS = 1000
/** An agent that draws its screen anew may show no box for so long. After that it has ended, or shows something else. */
const BOX_MISSING_MS = 2000

export interface Typist {
  /** May become false at any moment. */
  allowed?: (() => boolean) | undefined
  /** Whether the screen asks something, which no text may answer. */
  asks?: ((terminalId: string) => boolean) | undefined
  /** Types and sends whatever is in front. */
  force?: boolean | undefined
}

/** How the sessions on other machines are connected. */
export interface Connections {
  /** Why nothing may be typed there now, as a sentence. */
  inputRefusal?: ((terminalId: string) => string | null) | undefined
  /** Whether what was just typed reaches the session's machine. */
  reachesHost?: ((terminalId: string) => Promise<boolean>) | undefined
}

type Screens = Pick<TerminalMirror, 'inputBox' | 'flush' | 'screen' | 'asksQuestion' | 'bracketedPaste'>

/**
 * Types as a careful person does, who looks before each Enter and again after it. Only for those whose turn it is on
 * that terminal.
 */
export class Keyboard {
  constructor(
    private readonly terminals: Pick<TerminalManager, 'writeInput' | 'escapedAt' | 'endEscape'>,
    private readonly screens: Screens,
    /** What part of its usual waits it takes. */
    private readonly pace = 1,
    private readonly connections: Connections = {},
  ) {}

  /** Types a text and leaves it where it is. Answers how it can be followed there. */
  type(terminalId: string, text: string, agent: AgentKind | null): TextInBox {
    const box = new TextInBox(text, agent, () => agent && this.screens.inputBox(terminalId, agent))
    if (text !== '') {
      const takesPaste = this.screens.bracketedPaste(terminalId)
      if (!agent) this.terminals.endEscape(terminalId, takesPaste)
      this.write(terminalId, encodeTerminalText(text, takesPaste))
    }
    return box
  }

  /** Sends the text that was typed. False when it surely was not sent. */
  async submit(terminalId: string, text: string, box: TextInBox, typist: Typist = {}): Promise<boolean> {
    await sleep(submitDelay(text.length) * this.pace)
    if (text === '') return this.enter(terminalId, box, typist)
    await this.seesText(terminalId, box)
    // An Enter that follows the text into nowhere would make it look sent.
    if (box.isDrawn() && !box.isThere() && (await this.connections.reachesHost?.(terminalId)) === false) {
      throw new Refusal('remote_disconnected', NO_ANSWER)
    }
    for (let retries = 0; await this.enter(terminalId, box, typist); retries++) {
      if (await this.leavesBox(terminalId, box)) return true
      // Somebody has gone on behind it.
      if (retries === SUBMIT_RETRIES || box.isFollowed()) return false
      console.warn(`[control-api] prompt still in the input box of ${terminalId}; pressing Enter again`)
    }
    return false
  }

  /** Presses Enter for the text in the box. Presses nothing and answers false when a question would take it. */
  async enter(terminalId: string, box: TextInBox, typist: Typist = {}): Promise<boolean> {
    await this.settleAfterEscape(terminalId)
    await this.screens.flush(terminalId)
    if (!typist.force && this.asksInPlaceOf(terminalId, box)) return false
    if (typist.allowed?.() === false) throw revoked()
    this.write(terminalId, ENTER)
    return true
  }

  /** Presses a key for its own sake. */
  async press(terminalId: string, key: string): Promise<void> {
    if (key !== ESCAPE) await this.settleAfterEscape(terminalId)
    this.write(terminalId, key)
  }

  /** What is typed while a session's machine can't be reached would get lost. */
  checkConnection(terminalId: string): void {
    const refusal = this.connections.inputRefusal?.(terminalId)
    if (refusal) throw new Refusal('remote_disconnected', refusal)
  }

  private write(terminalId: string, data: string): void {
    this.checkConnection(terminalId)
    if (!this.terminals.writeInput(terminalId, data)) throw shellExited()
  }

  /** Waits until a key is taken for itself again. */
  async settleAfterEscape(terminalId: string): Promise<void> {
    const settleMs = ESCAPE_SETTLE_MS * this.pace
    const rest = () => this.terminals.escapedAt(terminalId) + settleMs - Date.now()
    for (let left = rest(); left > 0; left = rest()) {
      await sleep(Math.min(left, settleMs))
      // The clock was set back since.
      if (left > settleMs) return
    }
  }

  /** The words of a question may be those of the text itself, as long as that still stands in the box. */
  private asksInPlaceOf(terminalId: string, box: TextInBox): boolean {
    if (!this.screens.asksQuestion(terminalId)) return false
    if (!box.fillsBox()) return true
    const underBox = rowsUnderLowestRule(this.screens.screen(terminalId)) ?? []
    return showsQuestion(questionRegion(underBox))
  }

  /** A program that is slow to take the text would take an Enter with it. */
  private async seesText(terminalId: string, box: TextInBox): Promise<void> {
    const deadline = Date.now() + SUBMIT_DELAY_MAX_MS
    await this.screens.flush(terminalId)
    while (box.isDrawn() && !box.isThere() && Date.now() < deadline) {
      await sleep((SUBMIT_CONFIRM_POLL_MS / 5) * this.pace)
      await this.screens.flush(terminalId)
    }
  }

  /** After an Enter: the text is sent when two looks in a row don't find it. */
  private async leavesBox(terminalId: string, box: TextInBox): Promise<boolean> {
    const pressedAt = Date.now()
    const wasDrawn = box.isDrawn()
    let looksWithout = 0
    let isEnterLost = false
    for (;;) {
      await this.screens.flush(terminalId)
      const age = Date.now() - pressedAt
      const asks = this.screens.asksQuestion(terminalId)
      // With a question in place of the box, the text is found in the conversation above it.
      if (box.isThere() && !this.asksInPlaceOf(terminalId, box)) {
        looksWithout = 0
        isEnterLost ||= age >= ENTER_LOST_MS * this.pace
        if (age >= SUBMIT_CONFIRM_MS * this.pace) return false
      } else if (isEnterLost && asks) {
        // The question only hides the text.
        return false
      } else if (wasDrawn && !asks && !box.isDrawn() && age < BOX_MISSING_MS * this.pace) {
        looksWithout = 0
      } else if (++looksWithout === 2) {
        return true
      }
      await sleep(SUBMIT_CONFIRM_POLL_MS * this.pace)
    }
  }
}

const NO_ANSWER =
  'The host does not answer, so nothing was sent. The text may still appear in the input box there: look before you send it again.'

export function shellExited(): Refusal {
  const message = 'The shell in this session has exited. Close it and open a new one.'
  return new Refusal('exited', message)
}

function submitDelay(length: number): number {
  return Math.min(SUBMIT_DELAY_BASE_MS + SUBMIT_DELAY_PER_CHAR_MS * length, SUBMIT_DELAY_MAX_MS)
}

export function revoked(): Refusal {
  return new Refusal('revoked', 'This device was disconnected from the Mac.')
}
