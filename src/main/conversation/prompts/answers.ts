import { setTimeout as sleep } from 'node:timers/promises'
import { type AgentPrompt, answerWords, type PromptAnswer } from '../../../shared/conversation/agent-prompt'
import type { AnswerResult, ChatRejection, ChatSender } from '../../../shared/conversation/chat-result'
import type { ConversationDependencies } from '../dependencies'
import { notRunning, reject, revoked } from '../rejections'
import { mayType } from '../sending/queued-message'
import { type AgentTerminals, KEYS_LOST_MS } from '../sessions/agent-terminals'
import type { Watches } from '../sessions/watches'
import {
  type AnswerStep,
  answerSteps,
  awayAndBack,
  confirmTarget,
  KEYS,
  PromptAnswerError,
} from './answer-steps'
import type { Cards } from './cards'
import { isSameQuestion } from './same-question'

const KEY_GAP_MS = 60
/** An agent takes an Enter that follows sooner for a part of the text. */
const TEXT_GAP_MS = 250
/** So much of a text's end tells that all of it has arrived. */
const TEXT_END = 20
/** What agents show of a long text. */
const FOLDED = /\[Pasted(?:Content|text)/i
const CONFIRM_MS = 1500
const CONFIRM_POLL_MS = 40
/** Keys that were held back come all at once, and lead past other options. */
const PASSING_MS = 300

const NOT_REACTED = 'The agent has not reacted to your last answer yet.'

/** The last keys of an answer, which the agent may not have read yet. */
interface UnreadKeys {
  prompt: AgentPrompt
  /** The option that they lead to; null once one was chosen there. */
  target: number | null
  /** How much the terminal had printed by then. */
  printed: number
  at: number
}

/** Answers the questions on the agents' screens by keys: only the very card that was answered, and only once. */
export class PromptAnswers {
  private readonly unread = new Map<string, UnreadKeys>()
  /** Answers whose hosts have not been heard of since. */
  private readonly unheard = new Map<string, ChatRejection>()

  constructor(
    private readonly deps: Pick<ConversationDependencies, 'mirror' | 'reachesHost' | 'pace'>,
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
    private readonly cards: Cards,
  ) {}

  answer(sessionId: string, answer: PromptAnswer, sender?: ChatSender): Promise<AnswerResult> {
    return this.agents.inLane(sessionId, () => this.answerNow(sessionId, answer, sender))
  }

  forget(sessionId: string): void {
    this.unread.delete(sessionId)
    this.unheard.delete(sessionId)
    this.cards.forget(sessionId)
  }

  private async answerNow(
    sessionId: string,
    answer: PromptAnswer,
    sender: ChatSender | undefined,
  ): Promise<AnswerResult> {
    const { mirror, reachesHost } = this.deps
    if (!mayType(sender)) return revoked()
    if (!this.agents.isRunning(sessionId)) return notRunning()
    const unheard = this.agents.isAway(sessionId) && this.unheard.get(sessionId)
    if (unheard) return unheard
    this.unheard.delete(sessionId)
    await mirror.flush(sessionId)
    const prompt = this.readCard(sessionId)
    const unread = this.unreadKeys(sessionId, prompt)
    const mayBeLost = unread && Date.now() - unread.at >= KEYS_LOST_MS * (this.deps.pace ?? 1)
    if (unread && !mayBeLost) return this.refuse(sessionId, NOT_REACTED)
    if (!prompt || prompt.signature !== answer.signature) {
      return this.changed(sessionId, 'The question on screen changed. Look at it again before answering.')
    }
    if (!prompt.answerable) return reject('not_answerable', 'Answer this question in the terminal.')

    let steps: AnswerStep[]
    try {
      steps = answerSteps(prompt, answer)
    } catch (error) {
      if (error instanceof PromptAnswerError) return reject('bad_answer', error.message)
      throw error
    }
    const watch = this.watches.of(sessionId)
    watch.sending = true
    watch.answered = { prompt, sent: null }
    let isSent = false
    try {
      if (unread && !(await this.reacts(sessionId, prompt, unread, sender))) {
        return await this.changed(sessionId, NOT_REACTED)
      }
      const refusal = await this.press(sessionId, steps, prompt, confirmTarget(prompt, answer), sender)
      if (refusal) return refusal
      // What was printed up to here only moved the highlight.
      watch.answered.sent = { at: Date.now(), printed: mirror.outputCount(sessionId) }
      isSent = true
      if ((await reachesHost?.(sessionId)) !== false) return { status: 'answered' }
      const words = answerWords(answer, prompt)
      const rejection = reject('not_running', `${words} may still arrive: the host doesn't answer.`)
      this.unheard.set(sessionId, rejection)
      return rejection
    } finally {
      watch.sending = false
      if (!isSent) watch.answered = null
      watch.lookedAt = -1
      this.watches.release(sessionId)
    }
  }

  private async press(
    sessionId: string,
    steps: readonly AnswerStep[],
    prompt: AgentPrompt,
    target: number,
    sender: ChatSender | undefined,
  ): Promise<ChatRejection | null> {
    let isConfirmed = false
    for (const [index, step] of steps.entries()) {
      const before = steps[index - 1]
      if (before && 'text' in before) {
        await sleep(TEXT_GAP_MS)
        if (!(await this.shows(sessionId, before.text))) {
          return reject('prompt_changed', 'The answer didn’t get into the question. Look at the terminal.')
        }
      } else if (before) await sleep(KEY_GAP_MS)
      if (!mayType(sender)) return revoked()
      const moves = 'key' in step && (step.key === 'up' || step.key === 'down')
      if (!moves && !isConfirmed) {
        if (!(await this.highlights(sessionId, prompt, target))) {
          console.warn(
            '[conversation] card answer stopped before Enter: the highlight is not on the option meant',
            sessionId,
          )
          const isUnread = this.unreadKeys(sessionId, this.readCard(sessionId)) !== null
          const changed = 'The highlighted option changed while answering. Look at the question again.'
          return this.changed(sessionId, isUnread ? NOT_REACTED : changed)
        }
        isConfirmed = true
      }
      const refusal = await this.pressStep(sessionId, step, prompt, isConfirmed ? null : target, sender)
      if (refusal) return refusal
    }
    return null
  }

  private async pressStep(
    sessionId: string,
    step: AnswerStep,
    prompt: AgentPrompt,
    target: number | null,
    sender: ChatSender | undefined,
  ): Promise<ChatRejection | null> {
    const refusal = await this.agents.press(sessionId, 'key' in step ? KEYS[step.key] : step.text, sender)
    if (!refusal) {
      const printed = this.deps.mirror.outputCount(sessionId)
      this.unread.set(sessionId, { prompt, target, printed, at: Date.now() })
    }
    return refusal
  }

  /** The keys of the last answer, if the agent may not have read them yet. `now` is the card on the screen. */
  private unreadKeys(sessionId: string, now: AgentPrompt | null): UnreadKeys | null {
    const last = this.unread.get(sessionId)
    if (!last) return null
    const isRead =
      last.target === null
        ? // The same question may be asked once more.
          last.printed !== this.deps.mirror.outputCount(sessionId)
        : !now || !isSameQuestion(now, last.prompt) || isHighlighted(now, last.target)
    if (isRead) this.unread.delete(sessionId)
    return isRead ? null : last
  }

  /** Whether the agent reads keys again, and none are on their way to it: moves the highlight away and back. */
  private async reacts(
    sessionId: string,
    prompt: AgentPrompt,
    { target }: UnreadKeys,
    sender: ChatSender | undefined,
  ): Promise<boolean> {
    // Enter alone could answer the next question.
    if (prompt.options.length < 2) return false
    const [away, back] = awayAndBack(prompt)
    for (const { steps, to } of [away, back]) {
      // Should the earlier keys arrive after all, these lead on from there.
      const leadsTo = target === null ? null : target + to - back.to
      for (const step of steps) {
        if (await this.pressStep(sessionId, step, prompt, leadsTo, sender)) return false
      }
      await sleep(PASSING_MS)
      if (!(await this.highlights(sessionId, prompt, to))) return false
    }
    return true
  }

  /** Waits until the highlight of this card stands where it should; false when it doesn't get there. */
  private async highlights(sessionId: string, prompt: AgentPrompt, target: number): Promise<boolean> {
    const deadline = Date.now() + CONFIRM_MS
    for (;;) {
      await this.deps.mirror.flush(sessionId)
      const now = this.readCard(sessionId)
      if (!now || !isSameQuestion(now, prompt)) return false
      if (isHighlighted(now, target)) return true
      if (Date.now() >= deadline) return false
      await sleep(CONFIRM_POLL_MS)
    }
  }

  /** Waits until what was typed stands on the screen; false when it doesn't get there. */
  private async shows(sessionId: string, text: string): Promise<boolean> {
    const end = text.replace(/\s/g, '').slice(-TEXT_END)
    const deadline = Date.now() + CONFIRM_MS
    for (;;) {
      await this.deps.mirror.flush(sessionId)
      const shown = this.deps.mirror.screen(sessionId).join('').replace(/[\s│]/g, '')
      if (shown.includes(end) || FOLDED.test(shown)) return true
      if (Date.now() >= deadline) return false
      await sleep(CONFIRM_POLL_MS)
    }
  }

  private readCard(sessionId: string): AgentPrompt | null {
    return this.cards.read(sessionId, this.agents.agentOf(sessionId))
  }

  private async changed(sessionId: string, message: string): Promise<ChatRejection> {
    this.watches.of(sessionId).answered = null
    await this.agents.refresh(sessionId, { force: true })
    return this.refuse(sessionId, message)
  }

  private refuse(sessionId: string, message: string): ChatRejection {
    this.watches.bump(sessionId)
    this.watches.release(sessionId)
    return reject('prompt_changed', message)
  }
}

function isHighlighted({ options, submitRow }: AgentPrompt, target: number): boolean {
  const selected = options.findIndex(option => option.selected)
  return selected === target && (target !== -1 || Boolean(submitRow?.selected))
}
