import type { AgentPrompt } from '../../../shared/conversation/agent-prompt'
import type { UnsentMessage } from '../../../shared/conversation/chat-result'
import type { BackgroundCounts } from '../../../shared/conversation/snapshot'
import type { ConversationTurn } from '../../../shared/conversation/turns'
import type { OwnState } from '../../agent-programs/agent-program'
import type { QueuedMessage } from '../sending/queued-message'

/** How long a session is remembered that nobody watches any more. */
const IDLE_KEEP_MS = 30_000

/** What the service keeps of a session whose chat somebody shows, or for which it has something to do. */
export interface Watch {
  /** How many pages and phones show it. */
  subscribers: number
  revision: number
  /** What a chat showed at the last look, as a text. */
  shown: string
  /** How much the terminal had printed at the last look; -1 before the first. */
  lookedAt: number
  wasRunning: boolean
  /** What the agent said of itself at the last look. */
  ownState: OwnState['state'] | null
  /** The screen shows work or a question, but the agent has ended. */
  isLeftBehind: boolean
  working: boolean
  /** Why the agent tries a request again. */
  retries: string | null
  screenMode: string | null
  background: BackgroundCounts | null
  prompt: AgentPrompt | null
  /** Since when the agent says that it asks something, while its screen has no question that can be read. */
  unreadSince: number | null
  /**
   * The question that is being answered here, and when the last key went, by the clock and by what the terminal had printed.
   * It stays as it was until the agent takes it away: what moves meanwhile is for nobody.
   */
  answered: { prompt: AgentPrompt; sent: { at: number; printed: number } | null } | null
  suggestion: string | null
  /** Messages that wait for the agent, the oldest first. */
  queue: QueuedMessage[]
  /** The agent was told to leave this conversation for a new one, which may not be known yet. */
  left: string | null
  /** A message or an answer is being typed. */
  sending: boolean
  terminalOpened: { id: string; command: string } | null
  /** The turns as they were read last, marks and all. */
  turns: readonly ConversationTurn[]
  /** The conversation grew, and nobody was told yet. */
  grown: boolean
  idleTimer: NodeJS.Timeout | undefined
}

interface WatchesDependencies {
  conversationId(sessionId: string): string | undefined
  hasAgentEnded?: ((sessionId: string) => boolean) | undefined
  isAway(sessionId: string): boolean
  unsent(sessionId: string): readonly UnsentMessage[]
  onChange(sessionId: string, revision: number): void
  /** Nothing of the session is needed any more. */
  onDropped(sessionId: string): void
  idleKeepMs?: number | undefined
}

export class Watches {
  private readonly watches = new Map<string, Watch>()

  constructor(private readonly deps: WatchesDependencies) {}

  /** The session's watch, made when there is none. Whoever is done with it calls `release`. */
  of(sessionId: string): Watch {
    const known = this.watches.get(sessionId)
    if (known) return known
    const watch: Watch = {
      subscribers: 0,
      revision: 1,
      shown: '',
      lookedAt: -1,
      wasRunning: false,
      ownState: null,
      isLeftBehind: false,
      working: false,
      retries: null,
      screenMode: null,
      background: null,
      prompt: null,
      unreadSince: null,
      answered: null,
      suggestion: null,
      queue: [],
      left: null,
      sending: false,
      terminalOpened: null,
      turns: [],
      grown: false,
      idleTimer: undefined,
    }
    this.watches.set(sessionId, watch)
    return watch
  }

  find(sessionId: string): Watch | undefined {
    return this.watches.get(sessionId)
  }

  ids(): string[] {
    return [...this.watches.keys()]
  }

  subscribe(sessionId: string): void {
    const watch = this.of(sessionId)
    watch.subscribers++
    clearTimeout(watch.idleTimer)
  }

  unsubscribe(sessionId: string): void {
    const watch = this.watches.get(sessionId)
    if (!watch) return
    watch.subscribers = Math.max(0, watch.subscribers - 1)
    this.release(sessionId)
  }

  /** Lets the session go after a while, unless somebody needs it by then. */
  release(sessionId: string): void {
    const watch = this.watches.get(sessionId)
    if (!watch || !isIdle(watch)) return
    clearTimeout(watch.idleTimer)
    watch.idleTimer = setTimeout(() => {
      if (this.watches.get(sessionId) !== watch || !isIdle(watch)) return
      this.watches.delete(sessionId)
      this.deps.onDropped(sessionId)
    }, this.deps.idleKeepMs ?? IDLE_KEEP_MS).unref()
  }

  forget(sessionId: string): void {
    clearTimeout(this.watches.get(sessionId)?.idleTimer)
    this.watches.delete(sessionId)
  }

  /** Something changed that a chat shows. */
  bump(sessionId: string): void {
    const watch = this.watches.get(sessionId)
    if (!watch) return
    watch.revision++
    if (watch.subscribers > 0) this.deps.onChange(sessionId, watch.revision)
  }

  /** Compares what a chat shows beside the conversation itself with the last time. */
  noteState(sessionId: string, { isChanged = false } = {}): void {
    const watch = this.watches.get(sessionId)
    if (!watch) return
    const shown = JSON.stringify([
      this.deps.conversationId(sessionId) ?? null,
      this.deps.hasAgentEnded?.(sessionId),
      this.deps.isAway(sessionId),
      watch.working,
      watch.retries,
      watch.screenMode,
      watch.background,
      watch.prompt?.signature ?? null,
      watch.prompt?.options.findIndex(({ selected }) => selected),
      watch.suggestion,
      watch.queue.map(({ id }) => id),
      this.deps.unsent(sessionId).map(({ id, message }) => [id, message]),
    ])
    if (shown === watch.shown && !isChanged) return
    watch.shown = shown
    this.bump(sessionId)
  }
}

function isIdle({ subscribers, queue, sending }: Watch): boolean {
  return subscribers === 0 && queue.length === 0 && !sending
}
