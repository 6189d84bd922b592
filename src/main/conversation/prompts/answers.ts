import { setTimeout as sleep } from 'node:timers/promises'
import type { AgentPrompt, PromptAnswer } from '../../../shared/conversation/agent-prompt'
import type { AnswerResult, ChatRejection, ChatSender } from '../../../shared/conversation/chat-result'
import type { ConversationDependencies } from '../dependencies'
import { notRunning, reject, revoked } from '../rejections'
import { mayType } from '../sending/queued-message'
import type { AgentTerminals } from '../sessions/agent-terminals'
import type { Watches } from '../sessions/watches'
import { type AnswerStep, answerSteps, confirmTarget, KEYS, PromptAnswerError } from './answer-steps'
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

/** Answers the questions on the agents' screens by keys: only the very card that was answered, and only once. */
export class PromptAnswers {
  /** How much each terminal had printed when a card was answered there last. */
  private readonly answeredAt = new Map<string, number>()

  constructor(
    private readonly mirror: ConversationDependencies['mirror'],
    private readonly agents: AgentTerminals,
    private readonly watches: Watches,
    private readonly cards: Cards,
  ) {}

  answer(sessionId: string, answer: PromptAnswer, sender?: ChatSender): Promise<AnswerResult> {
    return this.agents.inLane(sessionId, () => this.answerNow(sessionId, answer, sender))
  }

  forget(sessionId: string): void {
    this.answeredAt.delete(sessionId)
    this.cards.forget(sessionId)
  }

  private async answerNow(
    sessionId: string,
    answer: PromptAnswer,
    sender: ChatSender | undefined,
  ): Promise<AnswerResult> {
    const { mirror } = this
    if (!mayType(sender)) return revoked()
    if (!this.agents.isRunning(sessionId)) return notRunning()
    await mirror.flush(sessionId)
    const prompt = this.readCard(sessionId)
    // It may still stand there for a moment.
    const isAnswered = this.answeredAt.get(sessionId) === mirror.outputCount(sessionId)
    if (!prompt || prompt.signature !== answer.signature || isAnswered) {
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
    const remember = () => this.answeredAt.set(sessionId, mirror.outputCount(sessionId))
    remember()
    const watch = this.watches.of(sessionId)
    watch.sending = true
    watch.answered = { prompt, sent: null }
    let isSent = false
    try {
      const refusal = await this.press(sessionId, steps, prompt, confirmTarget(prompt, answer), sender)
      if (refusal) return refusal
      // What was printed up to here only moved the highlight.
      remember()
      isSent = true
      return { status: 'answered' }
    } finally {
      watch.sending = false
      const sent = { at: Date.now(), printed: mirror.outputCount(sessionId) }
      watch.answered = isSent ? { prompt, sent } : null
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
          this.answeredAt.delete(sessionId)
          console.warn(
            '[conversation] card answer stopped before Enter: the highlight is not on the option meant',
            sessionId,
          )
          const message = 'The highlighted option changed while answering. Look at the question again.'
          return this.changed(sessionId, message)
        }
        isConfirmed = true
      }
      const refusal = await this.agents.press(sessionId, 'key' in step ? KEYS[step.key] : step.text, sender)
      if (refusal) return refusal
    }
    return null
  }

  /** Waits until the highlight of this card stands where it should; false when it doesn't get there. */
  private async highlights(sessionId: string, prompt: AgentPrompt, target: number): Promise<boolean> {
    const deadline = Date.now() + CONFIRM_MS
    for (;;) {
      await this.mirror.flush(sessionId)
      const now = this.readCard(sessionId)
      if (!now || !isSameQuestion(now, prompt)) return false
      const selected = now.options.findIndex(option => option.selected)
      if (selected === target && (target !== -1 || now.submitRow?.selected)) return true
      if (Date.now() >= deadline) return false
      await sleep(CONFIRM_POLL_MS)
    }
  }

  /** Waits until what was typed stands on the screen; false when it doesn't get there. */
  private async shows(sessionId: string, text: string): Promise<boolean> {
    const end = text.replace(/\s/g, '').slice(-TEXT_END)
    const deadline = Date.now() + CONFIRM_MS
    for (;;) {
      await this.mirror.flush(sessionId)
      const shown = this.mirror.screen(sessionId).join('').replace(/[\s│]/g, '')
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
    this.watches.bump(sessionId)
    this.watches.release(sessionId)
    return reject('prompt_changed', message)
  }
}
