import { can } from '../../../shared/agents'
import { replyQuote } from '../../../shared/conversation/thread-quote'
import { replyForThread, shownThreadTurnCount } from '../../../shared/conversation/thread-replies'
import { type ChatThread, turnsAfterFork } from '../../../shared/conversation/threads'
import type { ConversationDependencies } from '../dependencies'
import type { Transcripts } from '../sessions/transcripts'

/** What lists of reply threads tell of the conversations in them and above them. */
export class ThreadReading {
  constructor(
    private readonly deps: Pick<ConversationDependencies, 'session' | 'markApiTurns'>,
    private readonly transcripts: Transcripts,
  ) {}

  /** The answer that a thread was forked from, in short; empty when it is gone. */
  async quote(parentId: string, anchor: Pick<ChatThread, 'turnTs' | 'turnIndex'>): Promise<string> {
    try {
      const turns = (await this.transcripts.read(parentId))?.turns ?? []
      const reply = replyForThread({ turns, totalTurns: turns.length }, anchor)
      return reply ? replyQuote(reply) : ''
    } catch (error) {
      console.error('[conversation] thread quote read failed', parentId, error)
      return ''
    }
  }

  /** How many turns a thread has of its own; undefined when that can't be told. */
  async replies(childId: string, forkedAt: number): Promise<number | undefined> {
    const child = this.deps.session(childId)
    if (!child?.cliToolName) return undefined
    if (!child.cliSessionId) return 0
    try {
      const read = await this.transcripts.read(childId)
      if (!read) return undefined
      const own = turnsAfterFork(this.deps.markApiTurns(childId, read.turns), forkedAt)
      return shownThreadTurnCount(own, can(child.cliToolName, 'returnPrompts'))
    } catch (error) {
      console.error('[conversation] thread reply count read failed', childId, error)
      return undefined
    }
  }
}
