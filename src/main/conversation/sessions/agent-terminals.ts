import { type AgentKind, agentName, can } from '../../../shared/agents'
import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'
import type { ChatRejection, ChatSender } from '../../../shared/conversation/chat-result'
import { screenShowsBusy } from '../../agent-programs/screen/busy'
import { type InputBoxReading, showsInputBox } from '../../agent-programs/screen/input-box'
import {
  awaitedAgents,
  retriedRequest,
  screenAgentMode,
  screenBackground,
} from '../../agent-programs/screen/status-rows'
import { AGENT_UNREADY, type InFront } from '../../typing/in-front'
import { Keyboard } from '../../typing/keyboard'
import { ESCAPE } from '../../typing/keys'
import { TypingLanes } from '../../typing/typing-lanes'
import type { ConversationDependencies } from '../dependencies'
import { clearableDraft } from '../drafts/clearable-draft'
import { type Cards, questionAlone } from '../prompts/cards'
import { isSameQuestion } from '../prompts/same-question'
import { inputBusy, notRunning, reject, revoked } from '../rejections'
import { mayType } from '../sending/queued-message'
import type { UnsentMessages } from '../sending/unsent-messages'
import type { Watch, Watches } from './watches'

/** An agent at work draws something every second. One that doesn't may have ended where no process tells. */
const STILL_MS = 4000
/** So long a question that was answered may stay on the screen, though its agent prints meanwhile. */
const LEAVES_MS = 1000
/** So long an agent may say that it asks before its question is drawn, or after that was answered. */
const UNREAD_MS = 2000
/** Keys that an agent hasn't read for so long may be lost, with a dropped connection or as it wasn't listening. */
export const KEYS_LOST_MS = 10_000
/** So long an agent may take to draw what was typed, though it prints meanwhile. */
const DRAWN_MS = 300

type Needs = Pick<
  ConversationDependencies,
  | 'session'
  | 'mirror'
  | 'terminals'
  | 'typing'
  | 'inFront'
  | 'ownState'
  | 'isShellInFront'
  | 'inputRefusal'
  | 'pace'
>

type Activity = Pick<Watch, 'prompt' | 'working'>

/** The screen shows something that an agent at work, or one that asks, has drawn. */
const isActive = ({ prompt, working }: Activity) => working || prompt !== null

/** The terminals in which the agents run: what they show, and whose turn it is to type there. */
export class AgentTerminals {
  /** One action after another that writes keys for a chat. */
  private readonly lanes = new TypingLanes()
  private readonly keyboard: Keyboard

  constructor(
    private readonly deps: Needs,
    private readonly watches: Watches,
    private readonly unsent: UnsentMessages,
    private readonly cards: Cards,
  ) {
    this.keyboard = new Keyboard(deps.terminals, deps.pace, deps)
  }

  agentOf(sessionId: string): AgentKind | null {
    return this.deps.session(sessionId)?.cliToolName ?? null
  }

  inFront(sessionId: string): Promise<InFront> {
    return this.deps.inFront(sessionId)
  }

  isRunning(sessionId: string): boolean {
    return this.deps.terminals.hasTerminal(sessionId) && !this.deps.mirror.hasExited(sessionId)
  }

  /** The session's machine can't be reached. What stands on the screen tells nothing of its agent then. */
  isAway(sessionId: string): boolean {
    return this.isRunning(sessionId) && Boolean(this.deps.inputRefusal?.(sessionId))
  }

  /** Does the work once all earlier work on that session has ended, and while nobody else types there. */
  inLane<Result>(sessionId: string, work: () => Promise<Result>): Promise<Result> {
    return this.lanes.run(sessionId, () => this.deps.typing.inTypingLane(sessionId, work))
  }

  /** As `inLane`, for work that types through the typing service, which waits for its turn by itself. */
  inSendingLane<Result>(sessionId: string, work: () => Promise<Result>): Promise<Result> {
    return this.lanes.run(sessionId, work)
  }

  /** Somebody types there, or is about to. */
  isLaneBusy(sessionId: string): boolean {
    return this.lanes.isBusy(sessionId) || this.deps.typing.isTyping(sessionId)
  }

  /** Writes keys for whoever has the lane. Answers why it didn't. */
  async press(sessionId: string, keys: string, sender?: ChatSender): Promise<ChatRejection | null> {
    if (keys !== ESCAPE) await this.keyboard.settleAfterEscape(sessionId)
    if (!mayType(sender)) return revoked()
    const refusal = this.deps.inputRefusal?.(sessionId)
    if (refusal) return reject('not_running', refusal)
    return this.deps.terminals.writeInput(sessionId, keys) ? null : notRunning()
  }

  /** Whether the screen shows what was typed last, as far as can be told. */
  isTypingDrawn(sessionId: string): boolean {
    const { terminals, mirror } = this.deps
    const typedAt = terminals.typedAt(sessionId)
    return Date.now() - typedAt >= DRAWN_MS && mirror.lastOutputAt(sessionId) >= typedAt
  }

  /** What the agent's input box holds; null when none is drawn. */
  readBox(sessionId: string): InputBoxReading | null {
    return this.deps.mirror.inputBox(sessionId, this.agentOf(sessionId) ?? 'claude')
  }

  /** Looks at the screen again if the terminal printed anything, or in any case. `front` is who was just seen in front. */
  async refresh(
    sessionId: string,
    { force = false, front }: { force?: boolean; front?: InFront } = {},
  ): Promise<Watch> {
    const { mirror, isShellInFront } = this.deps
    const watch = this.watches.of(sessionId)
    if (this.isAway(sessionId)) return watch
    const printed = mirror.outputCount(sessionId)
    const ownState = this.deps.ownState(sessionId)
    const isKnown =
      printed === watch.lookedAt &&
      ownState === watch.ownState &&
      this.isRunning(sessionId) === watch.wasRunning
    // Whether the agent has ended may become known later than its last output.
    const isStill =
      (watch.working || watch.isLeftBehind) &&
      Date.now() - mirror.lastOutputAt(sessionId) >= STILL_MS * (this.deps.pace ?? 1)
    const mayHaveEnded = watch.isLeftBehind || isStill || (isActive(watch) && isShellInFront(sessionId))
    if (isKnown && !force && !mayHaveEnded && !this.unsent.isUnsettled(sessionId)) return watch

    await mirror.flush(sessionId)
    // What was heard of the programs lately is not enough for whoever is about to type.
    const isSure = (force || isStill) && isActive(this.readActivity(sessionId, watch))
    const hasEnded = isSure ? (front ?? (await this.deps.inFront(sessionId))).agent === null : null
    // No waiting from here on: another look may have been quicker.
    watch.lookedAt = printed
    watch.ownState = ownState
    watch.wasRunning = this.isRunning(sessionId)
    this.unsent.settle(sessionId)
    this.readScreen(sessionId, watch, hasEnded)
    this.watches.noteState(sessionId)
    return watch
  }

  /** As `refresh`, but not while somebody types. */
  refreshAtRest(sessionId: string): Promise<Watch> {
    return this.deps.typing.inTypingLane(sessionId, () => this.refresh(sessionId, { force: true }))
  }

  /** Why no message may be typed now for the agent that was just seen in front. */
  refusalToType(
    sessionId: string,
    watch: Watch,
    { agent, hasCursorInBox, isAgentUnready, unreadable }: InFront,
  ): ChatRejection | null {
    const { mirror } = this.deps
    if (isAgentUnready) return reject('awaiting_input', AGENT_UNREADY)
    const asks = watch.prompt !== null || (!watch.working && mirror.asksQuestion(sessionId))
    // With its cursor in its box, an agent asks nothing.
    if (asks && hasCursorInBox !== true) {
      const why = watch.prompt?.options.length ? ' — Enter would pick the highlighted option.' : '.'
      return reject('awaiting_input', `The agent is asking a question. Answer it first${why}`)
    }
    if (unreadable) return reject('unreadable', unreadable)
    if (hasCursorInBox === false) {
      const title = agent && mirror.openedTitle(sessionId, agent)
      const what = title ? `“${title}” is open` : 'Something other than the input box has the keyboard'
      return reject('awaiting_input', `${what} in the agent's terminal. Close it there first.`)
    }
    // In tmux, no record may tell which agent it is.
    const box = agent ? mirror.inputBox(sessionId, agent) : this.readBox(sessionId)
    const movesDrafts = can(agent ?? this.agentOf(sessionId), 'moveDrafts')
    if (!box || (box.typed.trim() === '' && !(box.clipped && movesDrafts))) return null
    const draft = movesDrafts ? clearableDraft(box) : null
    return {
      ...inputBusy(),
      ...(draft !== null && { draft }),
    }
  }

  private readScreen(sessionId: string, watch: Watch, hasEnded: boolean | null): void {
    const { prompt, working } = this.readActivity(sessionId, watch)
    const rows = this.shownRows(sessionId)
    watch.isLeftBehind = isActive({ prompt, working }) && (hasEnded ?? this.deps.isShellInFront(sessionId))
    watch.prompt = watch.isLeftBehind ? null : prompt
    watch.working = working && !watch.isLeftBehind
    watch.retries = watch.working ? retriedRequest(rows) : null
    // A question stands in the place of the input box and the rows below it.
    const isCovered = this.isRunning(sessionId) && !showsInputBox(rows)
    watch.screenMode = screenAgentMode(rows) ?? (isCovered ? watch.screenMode : null)
    watch.background = screenBackground(rows)
    const suggests = can(this.agentOf(sessionId), 'suggestPrompts')
    watch.suggestion = suggests ? this.readSuggestion(sessionId, watch) : null
  }

  private readActivity(sessionId: string, watch: Watch): Activity {
    const rows = this.shownRows(sessionId)
    const prompt = this.isRunning(sessionId) ? this.readCard(sessionId, watch) : null
    return { prompt, working: !prompt && this.isWorking(sessionId, rows) }
  }

  private readCard(sessionId: string, watch: Watch): AgentPrompt | null {
    const { prompt, sent } = watch.answered ?? {}
    if (prompt && !sent) return prompt
    const isReadYet = !sent || sent.printed !== this.deps.mirror.outputCount(sessionId)
    if (prompt && !isReadYet && Date.now() - sent.at < KEYS_LOST_MS * (this.deps.pace ?? 1)) {
      // Later it takes another answer, though nothing may be printed that tells.
      watch.lookedAt = -1
      return prompt
    }
    const read = this.cards.read(sessionId, this.agentOf(sessionId))
    if (read) watch.unreadSince = null
    const shown = read ?? this.unreadCard(sessionId, watch)
    const isLeaving = shown && prompt && sent && Date.now() - sent.at < LEAVES_MS
    if (isLeaving && isSameQuestion(shown, prompt)) {
      // If it is asked once more, nothing may be printed that tells.
      watch.lookedAt = -1
      return prompt
    }
    watch.answered = null
    return shown
  }

  /** For a question of which only the agent itself tells. */
  private unreadCard(sessionId: string, watch: Watch): AgentPrompt | null {
    const agent = this.agentOf(sessionId) ?? 'claude'
    const asks =
      this.deps.ownState(sessionId) === 'waiting' && !this.deps.mirror.hasCursorInBox(sessionId, agent)
    watch.unreadSince = asks ? (watch.unreadSince ?? Date.now()) : null
    if (watch.unreadSince === null) return null
    if (Date.now() - watch.unreadSince >= UNREAD_MS * (this.deps.pace ?? 1))
      return questionAlone(agent, `${agentName(agent)} asks something in its terminal`)
    // Nothing may be printed until then.
    watch.lookedAt = -1
    return null
  }

  private isWorking(sessionId: string, rows: readonly string[]): boolean {
    const ownState = this.deps.ownState(sessionId)
    if (ownState === 'waiting') return false
    // What goes on in the background alone keeps no message waiting.
    return screenShowsBusy(rows) || (ownState === 'working' && awaitedAgents(rows) === 0)
  }

  /** What has ended leaves its last screen behind. */
  private shownRows(sessionId: string): string[] {
    return this.isRunning(sessionId) ? this.deps.mirror.screen(sessionId) : []
  }

  private readSuggestion(sessionId: string, { wasRunning, working, prompt }: Watch): string | null {
    const { mirror, isShellInFront } = this.deps
    if (!wasRunning || working || prompt || mirror.asksQuestion(sessionId) || isShellInFront(sessionId)) {
      return null
    }
    const box = mirror.inputBox(sessionId)
    if (!box || box.clipped || box.typed.trim() !== '') return null
    return box.suggestion.trim() || null
  }
}
