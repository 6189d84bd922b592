import { type AgentKind, can } from '../../../shared/agents'
import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'
import type { ConversationDependencies } from '../dependencies'
import { readPrompt } from './read-prompt'

/** Keys that move a highlight, and what a terminal answers by itself, decide nothing. */
const DECIDES_NOTHING = /^\x1b[[O\]P]/

interface Appearance {
  /** What the card shows. */
  signature: string
  number: number
  /** Somebody has pressed a key that may have answered it. */
  isOver: boolean
}

/**
 * Reads the questions on the agents' screens as cards. An agent may ask the same twice in a row, so each appearance has a
 * number, which the card's signature carries: an answer is for the question that was seen.
 */
export class Cards {
  private readonly appearances = new Map<string, Appearance>()
  /** No number comes again after a restart either. */
  private lastNumber = Date.now()

  constructor(private readonly deps: Pick<ConversationDependencies, 'mirror' | 'terminals'>) {
    deps.terminals.events.on('typed', (id, data) => {
      const shown = this.appearances.get(id)
      if (shown && !DECIDES_NOTHING.test(data)) shown.isOver = true
    })
  }

  read(sessionId: string, agent: AgentKind | null): AgentPrompt | null {
    const asker = agent ?? 'claude'
    const prompt = can(asker, 'showCards') ? readPrompt(this.deps.mirror.screen(sessionId), asker) : null
    const before = this.appearances.get(sessionId)
    if (!prompt) {
      this.appearances.delete(sessionId)
      return null
    }
    const { signature } = prompt
    const isSame = before?.signature === signature && !before.isOver
    const number = isSame ? before.number : ++this.lastNumber
    this.appearances.set(sessionId, { signature, number, isOver: false })
    return { ...prompt, signature: `${signature}.${number}` }
  }

  forget(sessionId: string): void {
    this.appearances.delete(sessionId)
  }
}
