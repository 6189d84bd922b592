import { type AgentKind, can } from '../../../shared/agents'
import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'
import { showInvisible } from '../../../shared/text/invisible'
import type { ConversationDependencies } from '../dependencies'
import { readPrompt, readWholePlan } from './read-prompt'
import { sign } from './signature'

/** Keys that move a highlight, and what a terminal answers by itself, decide nothing. */
const DECIDES_NOTHING = /^\x1b[[O\]P]/

/** Of dialogs that can't be read: what is asked, to be answered in the terminal. */
export function questionAlone(agent: AgentKind, question: string | null): AgentPrompt | null {
  if (question === null) return null
  return {
    agent,
    kind: 'question',
    question,
    context: [],
    options: [],
    multi: false,
    answerable: false,
    signature: sign([agent, question]),
  }
}

const MOST_PLAN_ROWS = 2000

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
    const { mirror } = this.deps
    const prompt = can(asker, 'showCards')
      ? readPrompt(mirror.askingRows(sessionId), asker)
      : questionAlone(asker, mirror.screenStatus(sessionId).question)
    const before = this.appearances.get(sessionId)
    if (!prompt) {
      this.appearances.delete(sessionId)
      return null
    }
    const { signature } = prompt
    const isSame = before?.signature === signature && !before.isOver
    const number = isSame ? before.number : ++this.lastNumber
    this.appearances.set(sessionId, { signature, number, isOver: false })
    const context = prompt.kind === 'plan' ? this.wholePlan(sessionId, prompt.context) : prompt.context
    // A command that the person allows must not read as another one.
    return {
      ...prompt,
      question: showInvisible(prompt.question),
      context: context.map(showInvisible),
      options: prompt.options.map(option => ({ ...option, label: showInvisible(option.label) })),
      signature: `${signature}.${number}`,
    }
  }

  /** A screen holds the end of a long plan only, and nobody should approve what they haven't seen. */
  private wholePlan(sessionId: string, shown: string[]): string[] {
    const plan = readWholePlan(this.deps.mirror.tail(sessionId, MOST_PLAN_ROWS))
    return plan ?? ['… The plan begins further up, in the terminal.', ...shown]
  }

  forget(sessionId: string): void {
    this.appearances.delete(sessionId)
  }
}
