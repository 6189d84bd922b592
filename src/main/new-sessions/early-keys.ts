import { setTimeout as sleep } from 'node:timers/promises'
import type { AgentKind } from '../../shared/agents'
import { awaitsAnswer } from '../../shared/commands/prompt'
import { showsInputBox } from '../agent-programs/screen/input-box'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { KeptKeys, TerminalManager } from '../terminal/terminal-manager'
import type { InFrontReader } from '../typing/in-front'
import { ENTER } from '../typing/keys'
import type { Typing } from '../typing/typing'

const INTERRUPT = '\x03'
const LOOK_MS = 100
/** To ask which program is in front takes longer than a look at the screen, and many sessions may start at once. */
const SELDOM_MS = 1000
/** Whoever types on sooner than this hasn't read what came up meanwhile. */
const READING_MS = 600
/** Between two programs of one command, the shell is back for less. */
const BACK_AT_PROMPT_MS = 1000
/** A digit, or no character at all. */
const MENU_KEY = /^(?:\d|[\0-\x1f].*)$/s
/** An agent that takes pastes and rests for so long shows something that we don't know. */
const QUIET_MS = 2000

export interface EarlyKeysDependencies {
  terminals: Pick<TerminalManager, 'keepKeys' | 'hasTerminal'>
  mirror: Pick<
    TerminalMirror,
    | 'flush'
    | 'screen'
    | 'inputLine'
    | 'bracketedPaste'
    | 'hasCursorInBox'
    | 'showsAwaitingInput'
    | 'hasExited'
  >
  /** As `AgentActivities.restsSince`. */
  restsSince(terminalId: string): number
  inFront: InFrontReader['read']
  inTypingLane: Typing['inTypingLane']
}

/**
 * What people type into a session before what it begins with is there: in the shell, it would get into the middle of the
 * command. Ctrl+C goes through at once, and so do answers to what a start file or the agent asks first.
 */
export class EarlyKeys {
  private readonly kept: KeptKeys
  private keptAt = 0
  /** The line of the last question. Its answer appears behind it, letter by letter. */
  private question = ''

  constructor(
    private readonly id: string,
    private readonly deps: EarlyKeysDependencies,
  ) {
    this.kept = deps.terminals.keepKeys(id, data => this.isUrgent(data))
  }

  get isEmpty(): boolean {
    return this.kept.keys.length === 0
  }

  /** Whether a start file waits for an answer, also while somebody types that. */
  isAskedInLine(): boolean {
    const { mirror } = this.deps
    // Where pastes are marked, it is a prompt.
    if (mirror.bracketedPaste(this.id) === true) return false
    const { before } = mirror.inputLine(this.id)
    if (awaitsAnswer(before)) this.question = before.trimEnd()
    return this.question !== '' && before.startsWith(this.question)
  }

  /** To whoever is in front, just as they were typed. */
  release(): void {
    for (const key of this.kept.keys.splice(0)) this.kept.type(key)
    this.kept.end()
  }

  /** Waits for the agent that the command starts. When it doesn't come, the text stands at the prompt and isn't sent. */
  async giveToAgent(): Promise<void> {
    const { mirror, inFront, inTypingLane } = this.deps
    const enteredAt = Date.now()
    let atPromptSince = 0
    let askedAt = 0
    while (this.isRunning()) {
      await sleep(LOOK_MS)
      await mirror.flush(this.id)
      if (this.isEmpty && this.takesText()) break
      if (this.isEmpty && Date.now() - askedAt < SELDOM_MS) continue
      askedAt = Date.now()
      const { agent, isShell, isAtPrompt } = await inFront(this.id)
      if (agent && this.takesText(agent)) {
        if (await inTypingLane(this.id, () => this.typeFor(agent))) break
        continue
      }
      atPromptSince = isAtPrompt ? atPromptSince || Date.now() : 0
      const isBack = isAtPrompt && Date.now() - Math.max(atPromptSince, enteredAt) >= BACK_AT_PROMPT_MS
      if (isBack || (!isShell && this.showsUnknown())) return this.leaveText()
    }
    this.kept.end()
  }

  /** Answers false when something came up that the rest isn't meant for. */
  private async typeFor(agent: AgentKind): Promise<boolean> {
    const { mirror, inFront } = this.deps
    const { keys } = this.kept
    while (keys.length > 0) {
      if (keys[0] === ENTER) {
        // Waits until the text before it is drawn, too.
        const front = await inFront(this.id)
        await mirror.flush(this.id)
        if (front.agent !== agent) return false
      }
      if (!this.takesText(agent)) return false
      this.kept.type(keys.shift()!)
    }
    return true
  }

  /** Nothing in it runs a command or picks an answer. */
  leaveText(): void {
    const text = this.kept.keys
      .splice(0)
      .map(key => (/^\x1b(?!\[200~)/.test(key) ? '' : key.replace(/\x1b\[20[01]~/g, '')))
      .join('')
      .replace(/[\r\n]+/g, ' ')
      .replace(/[\0-\x1f]/g, '')
      .trimEnd()
    if (text !== '') this.kept.type(text)
    this.kept.end()
  }

  private isUrgent(data: string): boolean {
    if (data === INTERRUPT) {
      // As a terminal does with what nobody has read yet.
      this.kept.keys.splice(0)
      return true
    }
    if (Date.now() - this.keptAt >= READING_MS && this.answers(data)) return true
    this.keptAt = Date.now()
    return false
  }

  private answers(data: string): boolean {
    // Words are no answer to a menu, but the Enter behind them would be one.
    return this.isAskedInLine() || (MENU_KEY.test(data) && this.deps.mirror.showsAwaitingInput(this.id))
  }

  private isRunning(): boolean {
    const { terminals, mirror } = this.deps
    return terminals.hasTerminal(this.id) && !mirror.hasExited(this.id)
  }

  private takesText(agent?: AgentKind): boolean {
    const { mirror } = this.deps
    const isElsewhere = agent !== undefined && mirror.hasCursorInBox(this.id, agent) === false
    return !isElsewhere && showsInputBox(mirror.screen(this.id)) && !mirror.showsAwaitingInput(this.id)
  }

  private showsUnknown(): boolean {
    const { mirror, restsSince } = this.deps
    const isQuiet = Date.now() - restsSince(this.id) >= QUIET_MS
    // Some clear the screen long before they draw anything.
    const isDrawn = mirror.screen(this.id).length > 0
    return (
      isQuiet && isDrawn && mirror.bracketedPaste(this.id) !== false && !mirror.showsAwaitingInput(this.id)
    )
  }
}
