import { can } from '../../../shared/agents'
import { MAX_CHAT_TEXT_LENGTH } from '../../../shared/conversation/chat-result'
import { isCommandText } from '../../../shared/conversation/own-words'
import { holdsOwnWords, withThreadBrief } from '../../../shared/conversation/thread-brief'
import { turnsAfterFork } from '../../../shared/conversation/threads'
import type { ConversationDependencies } from '../dependencies'
import type { Transcripts } from '../sessions/transcripts'

type Needs = Pick<ConversationDependencies, 'session' | 'typing' | 'threadForkedAt'>

/** Puts the brief before the first message that a person writes in a reply thread. */
export class ThreadBriefs {
  /** Threads whose brief went since the application started. */
  private readonly briefed = new Set<string>()

  constructor(
    private readonly deps: Needs,
    private readonly transcripts: Transcripts,
  ) {}

  /** Types a message and sends it. False when it surely was not sent. */
  async type(sessionId: string, text: string, allowed: () => boolean): Promise<boolean> {
    const { typeForChat } = this.deps.typing
    if (!(await this.isNeeded(sessionId, text))) return typeForChat(sessionId, text, allowed)
    this.briefed.add(sessionId)
    let isSent = false
    try {
      isSent = await typeForChat(sessionId, withThreadBrief(text), allowed)
      return isSent
    } finally {
      if (!isSent) this.briefed.delete(sessionId)
    }
  }

  note(sessionId: string): void {
    this.briefed.add(sessionId)
  }

  forget(sessionId: string): void {
    this.briefed.delete(sessionId)
  }

  private async isNeeded(sessionId: string, text: string): Promise<boolean> {
    const forkedAt = this.deps.threadForkedAt(sessionId)
    if (forkedAt === null || this.briefed.has(sessionId) || !takesBrief(text)) return false
    if (!can(this.deps.session(sessionId)?.cliToolName, 'fork')) return false
    try {
      const read = await this.transcripts.read(sessionId)
      return !read || !turnsAfterFork(read.turns, forkedAt).some(holdsOwnWords)
    } catch (error) {
      console.error('[conversation] thread brief read failed', sessionId, error)
      return true
    }
  }
}

/** Whether the brief can stand before a text. */
export function takesBrief(text: string): boolean {
  // With words before it, a command would no longer be one.
  return !isCommandText(text) && withThreadBrief(text).length <= MAX_CHAT_TEXT_LENGTH
}
