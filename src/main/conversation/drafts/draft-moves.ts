import { setTimeout as sleep } from 'node:timers/promises'
import { can } from '../../../shared/agents'
import {
  type ChatRejection,
  type ChatSender,
  MAX_CHAT_TEXT_LENGTH,
  type PlaceDraftResult,
  type TakeDraftResult,
} from '../../../shared/conversation/chat-result'
import { withThreadBrief } from '../../../shared/conversation/thread-brief'
import { joinTexts } from '../../../shared/drafts'
import { cleanTerminalText } from '../../../shared/text/terminal-input'
import { countPlaceholders, whatShows } from '../../typing/text-in-box'
import type { ConversationDependencies } from '../dependencies'
import { noAgent, reject, typingRejection } from '../rejections'
import { mayType } from '../sending/queued-message'
import type { AgentTerminals } from '../sessions/agent-terminals'
import type { Watches } from '../sessions/watches'
import { clearableDraft } from './clearable-draft'
import { holdsReturnedPrompt } from './returned-prompt'

/** Deletes the cursor's row: what stands behind the cursor, then what stands before it. */
const CLEAR_ROW = '\x0b\x15'
const BACKSPACE = '\x7f'

const RETURNED_CLEAR_ROUNDS = 12
const NARROW = 40
const DRAW_WAIT_MS = 1500
const DRAW_POLL_MS = 50

/** Where a draft waits whose input box ended with Orvane. */
const lostPlace = (sessionId: string) => `typed:${sessionId}`

/** Moves what a person has begun to write between the chat and the agent's input box. */
export class DraftMoves {
  /** As the chat had them: a box shows no more than rows. */
  private readonly placed = new Map<string, string>()
  /** What had been kept before, of the sessions whose input boxes were kept in this run. Only a later one may take these. */
  private readonly keptOver = new Map<string, string>()

  constructor(
    private readonly mirror: ConversationDependencies['mirror'],
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
    private readonly typing: Pick<ConversationDependencies['typing'], 'leaveDraft'>,
    private readonly keeper: Pick<ConversationDependencies['keeper'], 'read' | 'write' | 'remove'>,
  ) {}

  /** The agents are about to end, and what stands in their input boxes with them. The next `take` brings it back. */
  keepTyped(sessionIds: readonly string[]): void {
    this.dropTyped()
    for (const id of sessionIds) {
      if (!can(this.agents.agentOf(id), 'moveDrafts') || !this.agents.isRunning(id)) continue
      const box = this.mirror.asksQuestion(id) ? null : this.mirror.inputBox(id)
      const placed = this.placed.get(id)
      const isAsPlaced = box && placed !== undefined && whatShows(box.typed) === whatShows(placed)
      const text = isAsPlaced ? placed : clearableDraft(box)
      if (!text) continue
      const before = this.keeper.read(lostPlace(id))
      this.keptOver.set(id, typeof before === 'string' ? before : '')
      this.keeper.write(lostPlace(id), joinTexts(this.keptOver.get(id)!, text))
    }
  }

  /** The agents go on after all, with what stands in their input boxes. */
  dropTyped(): void {
    for (const [id, before] of this.keptOver) {
      if (before) this.keeper.write(lostPlace(id), before)
      else this.keeper.remove(lostPlace(id))
    }
    this.keptOver.clear()
  }

  forget(sessionId: string): void {
    this.placed.delete(sessionId)
  }

  /** Puts a draft of the chat into the input box, without sending it. */
  async place(sessionId: string, draft: string, sender?: ChatSender): Promise<PlaceDraftResult> {
    const text = withoutLastBreaks(cleanTerminalText(draft))
    if (text.trim() === '') return { status: 'refused', reason: 'empty' }
    if (text.length > MAX_CHAT_TEXT_LENGTH) return { status: 'refused', reason: 'too_large' }
    if (!can(this.agents.agentOf(sessionId), 'moveDrafts')) return { status: 'unsupported' }
    try {
      return await this.agents.inSendingLane(sessionId, () => this.placeNow(sessionId, text, sender))
    } finally {
      this.watches.release(sessionId)
    }
  }

  private async placeNow(
    sessionId: string,
    text: string,
    sender: ChatSender | undefined,
  ): Promise<PlaceDraftResult> {
    if (!this.agents.isRunning(sessionId)) return { status: 'refused', reason: 'not_running' }
    const front = await this.agents.inFront(sessionId)
    if (!front.agent) return { status: 'refused', reason: 'no_agent' }
    const watch = await this.agents.refresh(sessionId, { force: true, front })
    const refusal =
      this.agents.refusalToType(sessionId, watch, front) ?? (await this.type(sessionId, text, sender))
    if (refusal?.reason === 'input_busy') {
      return { status: 'busy', ...(refusal.draft !== undefined && { draft: refusal.draft }) }
    }
    if (refusal?.reason === 'unreadable') return { status: 'unsupported' }
    if (refusal) return { status: 'refused', reason: whyNotPlaced(refusal) }
    // Whoever comes next must see it whole.
    await this.waitUntil(async () => {
      await this.mirror.flush(sessionId)
      const typed = this.mirror.inputBox(sessionId)?.typed ?? ''
      return whatShows(typed) === whatShows(text) || countPlaceholders(typed) > 0
    })
    this.placed.set(sessionId, text)
    return { status: 'placed' }
  }

  /** Answers why it didn't. */
  private async type(
    sessionId: string,
    text: string,
    sender: ChatSender | undefined,
  ): Promise<ChatRejection | null> {
    try {
      await this.typing.leaveDraft(sessionId, text, () => mayType(sender))
      return null
    } catch (error) {
      return typingRejection(error)
    }
  }

  /** Takes a draft out of the input box. `returned` is a message that a stop or an undo may have put back there. */
  async take(sessionId: string, sender?: ChatSender, returned = ''): Promise<TakeDraftResult> {
    const agent = this.agents.agentOf(sessionId)
    if (!can(agent, 'moveDrafts') && !(returned && can(agent, 'undoPrompts')))
      return { status: 'unsupported' }
    this.dropTyped()
    const taken = await this.agents.inLane(sessionId, () => this.takeNow(sessionId, sender, returned))
    const lost = returned === '' && taken.status !== 'left' && this.keeper.read(lostPlace(sessionId))
    if (typeof lost !== 'string') return taken
    this.keeper.remove(lostPlace(sessionId))
    return { status: 'moved', text: taken.status === 'moved' ? joinTexts(lost, taken.text) : lost }
  }

  private async takeNow(
    sessionId: string,
    sender: ChatSender | undefined,
    returned: string,
  ): Promise<TakeDraftResult> {
    if (!this.agents.isRunning(sessionId) || this.agents.isAway(sessionId)) return { status: 'empty' }
    // Letters that aren't read with the others would be deleted with them.
    const isDrawn = await this.waitUntil(async () => this.agents.isTypingDrawn(sessionId))
    // What has ended left its box behind, and the keys would go to the shell.
    const { agent } = await this.agents.inFront(sessionId)
    if (!agent) return { status: 'empty' }
    // A question stands in place of the box.
    const box = this.mirror.asksQuestion(sessionId) ? null : this.mirror.inputBox(sessionId, agent)
    if (!box || (!box.clipped && box.typed.trim() === '')) return { status: 'empty' }

    const holdsReturned =
      returned.trim() !== '' &&
      (holdsReturnedPrompt(box, returned) || holdsReturnedPrompt(box, withThreadBrief(returned)))
    const text = holdsReturned ? returned.trimEnd() : can(agent, 'moveDrafts') ? clearableDraft(box) : null
    if (text === null) {
      const isCut = box.clipped || (box.typedRows ?? 0) > 1
      return { status: 'left', reason: isCut ? 'several_lines' : 'kept' }
    }
    if (!isDrawn || !mayType(sender)) return { status: 'left', reason: 'kept' }
    const rounds = holdsReturned ? Math.max(RETURNED_CLEAR_ROUNDS, mostRows(text)) : 1
    // An agent that doesn't react now reads the keys later, and the text goes then.
    if (!(await this.clear(sessionId, rounds))) return { status: 'left', reason: 'not_cleared' }
    await this.waitUntil(() => this.isEmpty(sessionId))
    // The person goes on behind it.
    return { status: 'moved', text: box.endsInSpace && !holdsReturned ? `${text} ` : text }
  }

  /**
   * Makes room for a message where the person agreed to lose a draft: only that very draft goes. Answers why the
   * message can't be typed yet.
   */
  clearForMessage(sessionId: string, expected: string, sender?: ChatSender): Promise<ChatRejection | null> {
    return this.agents.inLane(sessionId, async () => {
      const lookAgain = async () => {
        const front = await this.agents.inFront(sessionId)
        if (!front.agent) return noAgent()
        const watch = await this.agents.refresh(sessionId, { force: true, front })
        return this.agents.refusalToType(sessionId, watch, front)
      }
      const refusal = await lookAgain()
      if (refusal?.reason !== 'input_busy' || refusal.draft !== expected || !mayType(sender)) return refusal
      const isEmpty = (await this.clear(sessionId)) && (await this.waitUntil(() => this.isEmpty(sessionId)))
      if (isEmpty) return lookAgain()
      return reject('input_busy', 'The terminal input line did not empty. Clear it in the terminal.')
    })
  }

  /** Presses the keys that empty the input box. False when none could be pressed. */
  private async clear(sessionId: string, rounds = 1): Promise<boolean> {
    if (await this.agents.press(sessionId, CLEAR_ROW)) return false
    for (let round = 1; round < rounds; round++) {
      await sleep(DRAW_POLL_MS)
      if (await this.isEmpty(sessionId)) break
      // Joins the emptied row to the one above it.
      if (await this.agents.press(sessionId, BACKSPACE)) break
      if (await this.agents.press(sessionId, CLEAR_ROW)) break
    }
    return true
  }

  /** Programs take a moment to draw what was typed. False when it takes too long. */
  private async waitUntil(isDrawn: () => Promise<boolean>): Promise<boolean> {
    for (const deadline = Date.now() + DRAW_WAIT_MS; Date.now() < deadline; await sleep(DRAW_POLL_MS)) {
      if (await isDrawn()) return true
    }
    return false
  }

  private async isEmpty(sessionId: string): Promise<boolean> {
    await this.mirror.flush(sessionId)
    const box = this.agents.readBox(sessionId)
    return !box || (!box.clipped && box.typed.trim() === '')
  }
}

/** In a narrow terminal, with one to spare. */
const mostRows = (text: string) =>
  text.split('\n').reduce((rows, line) => rows + Math.ceil((line.length + 1) / NARROW), 1)

function whyNotPlaced({ reason }: ChatRejection) {
  return reason === 'awaiting_input' || reason === 'no_agent' || reason === 'revoked' ? reason : 'not_running'
}

/** Spaces at the end stay: the person goes on behind them. */
function withoutLastBreaks(text: string): string {
  const trimmed = text.trimEnd()
  return /^ *$/.test(text.slice(trimmed.length)) ? text : trimmed
}
