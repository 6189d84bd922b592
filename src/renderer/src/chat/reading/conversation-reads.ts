import { type ConversationChanges, KnownTurns } from '../../../../shared/conversation/changes'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'

type Ask = (sessionId: string, limit: number, known: number[]) => Promise<ConversationChanges | null>

interface Watched {
  views: number
  known: KnownTurns
  last: Promise<unknown>
}

/** Reads conversations for a transport. What the page has of those on screen isn't sent again. */
export class ConversationReads {
  private readonly watched = new Map<string, Watched>()

  constructor(private readonly ask: Ask) {}

  /** The conversation is on screen until the answered function is called. */
  watch(sessionId: string): () => void {
    const own = this.watched.get(sessionId) ?? { views: 0, known: new KnownTurns(), last: Promise.resolve() }
    this.watched.set(sessionId, own)
    own.views++
    return () => {
      if (--own.views === 0) this.watched.delete(sessionId)
    }
  }

  /** One after another, as what is known asks for. */
  read(sessionId: string, limit: number): Promise<ConversationSnapshot | null> {
    const own = this.watched.get(sessionId)
    const known = own?.known ?? new KnownTurns()
    const read = () => known.read(ids => this.ask(sessionId, limit, ids))
    if (!own) return read()
    const next = own.last.then(read)
    own.last = next.catch(() => {})
    return next
  }
}
