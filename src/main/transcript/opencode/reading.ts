import { keepUnchanged } from '../../../shared/conversation/keep-unchanged'
import type { Steps } from '../../disk/steps'
import type { TranscriptReadResult } from '../transcript-reading'
import { opencodeMeta } from './metadata'
import { KnownMessages } from './session-read'
import { readSessionInSteps } from './store'
import { opencodeTurns } from './turns'

/** To measure a long session takes as long as a terminal may stand still, and few that are too large get smaller. */
const MEASURE_AGAIN_MS = 60_000

/** What was read of one OpenCode session so far. */
export class OpencodeReading {
  readonly agent = 'opencode'
  private signature: string | undefined
  private readonly messages = new KnownMessages()
  private known: Omit<TranscriptReadResult, 'changed'> = { turns: [], truncated: false, meta: null }
  private changed = false
  /** When the session was last found to be too large. */
  private tooLargeAt = Number.NEGATIVE_INFINITY

  constructor(readonly id: string) {}

  /** Reads the session when it changed since the last time; answers whether there is one that can be read. */
  *advance(store: string | null): Steps<boolean> {
    if (performance.now() - this.tooLargeAt < MEASURE_AGAIN_MS) return false
    const session = yield* readSessionInSteps(store, this.id, this.signature, this.messages)
    if (session.kind === 'unchanged') return true
    if (session.kind === 'too_large') this.tooLargeAt = performance.now()
    if (session.kind !== 'session') {
      // Whatever comes back is news.
      this.signature = undefined
      return false
    }
    const { messages, end, signature } = session
    const turns = keepUnchanged(this.known.turns, opencodeTurns(messages, end))
    this.known = { turns, truncated: false, meta: opencodeMeta(messages, end) }
    this.signature = signature
    this.changed = true
    return true
  }

  answer(): TranscriptReadResult {
    const { changed } = this
    this.changed = false
    return { ...this.known, changed }
  }
}
