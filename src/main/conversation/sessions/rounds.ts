/*
 * Runs a repeating round over the watched sessions: it refreshes each one's terminal state, reads
 * its transcript if somebody subscribes, reports the state and starts sending what is queued.
 * Sessions are taken one after another, and rounds don't overlap. The timer ends itself once no
 * session is watched, so `start` has to be called again when a new watch begins.
 */
import { askFolders } from '../../disk/answering'
import type { ConversationDependencies } from '../dependencies'
import type { AgentTerminals } from './agent-terminals'
import type { Transcripts } from './transcripts'
import type { Watches } from './watches'

const POLL_MS = 700

interface RoundsDependencies extends Pick<ConversationDependencies, 'session' | 'pace'> {
  watches: Watches
  agents: AgentTerminals
  transcripts: Transcripts
  drain(sessionId: string): Promise<void>
  forget(sessionId: string): void
}

/** Looks after all watched sessions again and again, for as long as there are any. */
export class Rounds {
  private timer: NodeJS.Timeout | undefined
  private isRunning = false

  constructor(private readonly deps: RoundsDependencies) {}

  start(): void {
    // Calling this while the timer runs changes nothing. A `pace` of 2 would make it 1400 ms
    // between rounds.
    this.timer ??= setInterval(() => void this.run(), POLL_MS * (this.deps.pace ?? 1))
  }

  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  private async run(): Promise<void> {
    // The interval doesn't wait for a slow round; ticks that fall into one are dropped.
    if (this.isRunning) return
    this.isRunning = true
    await askFolders().catch(error => console.error('[conversation] folders could not be asked', error))
    for (const sessionId of this.deps.watches.ids()) {
      try {
        await this.look(sessionId)
      } catch (error) {
        console.error('[conversation] a session could not be looked after', sessionId, error)
      }
    }
    this.isRunning = false
    if (this.deps.watches.ids().length === 0) this.stop()
  }

  private async look(sessionId: string): Promise<void> {
    const { watches, agents, transcripts, session } = this.deps
    // The ids were listed when the round began, and a watch may have ended while earlier sessions
    // were awaited.
    if (!watches.find(sessionId)) return
    if (!session(sessionId)) return this.deps.forget(sessionId)
    const watch = await agents.refresh(sessionId)
    // Without subscribers the transcript isn't read here, yet the terminal state is still noted
    // and the queue still drained.
    if (watch.subscribers > 0) {
      try {
        await transcripts.read(sessionId)
      } catch (error) {
        console.error('[conversation] poll read failed', sessionId, error)
      }
    }
    // Reading the transcript sets `grown`, here or for another caller. Nothing is awaited between
    // reporting and clearing it, so no growth can slip in unreported.
    watches.noteState(sessionId, { isChanged: watch.grown })
    watch.grown = false
    // Typing takes a while, and the other sessions don't wait for it.
    void this.deps
      .drain(sessionId)
      .catch(error => console.error('[conversation] queued send failed', sessionId, error))
  }
}
