import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AgentKind } from '../../../shared/agents'
import type { TranscriptReadResult } from '../../transcript/transcript-reading'
import type { ConversationDependencies } from '../dependencies'
import type { Watches } from './watches'

/** A conversation and where to look for it. */
interface LinkedConversation {
  agent: AgentKind
  id: string
  cwd: string | undefined
}

/** The conversations that sessions are linked with. */
export class Transcripts {
  private lastTurn: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly deps: Pick<ConversationDependencies, 'session' | 'reader'>,
    private readonly watches: Watches,
  ) {}

  linked(sessionId: string): LinkedConversation | null {
    const { cliToolName: agent, cliSessionId, cwd } = this.deps.session(sessionId) ?? {}
    return agent && cliSessionId ? { agent, id: cliSessionId, cwd } : null
  }

  /** What the conversation holds now; null without one. The turns are the reader's own. */
  async read(sessionId: string): Promise<TranscriptReadResult | null> {
    const linked = this.linked(sessionId)
    if (!linked) return null
    const { agent, id, cwd } = linked
    // With the watch, the reading is let go some day.
    const watch = this.watches.of(sessionId)
    try {
      await this.deps.reader.prepare(sessionId, agent, id, cwd)
      await this.ownTurn()
      const read = this.deps.reader.read(sessionId, agent, id, cwd)
      // Whoever else watches hears of it at the next round.
      if (read?.changed) watch.grown = true
      return read
    } finally {
      this.watches.release(sessionId)
    }
  }

  /**
   * To put a long conversation together, and to send it, takes a while. So the event loop does that for one at a time, and
   * looks after the terminals in between.
   */
  private ownTurn(): Promise<unknown> {
    this.lastTurn = this.lastTurn.then(() => nextTurn())
    return this.lastTurn
  }
}
