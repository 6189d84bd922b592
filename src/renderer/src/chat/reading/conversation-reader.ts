/*
 * Turns change notices into reads of a conversation and hands each snapshot to `onRead`. `read`
 * either starts `readOnce` or marks the running one stale, and `readOnce` repeats itself while
 * that mark is set.
 */
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'

type Source = Pick<ChatTransport, 'getConversation' | 'subscribe'>

/** Reads one conversation at each change, never twice at a time. However much changes during a read, one more follows. */
export class ConversationReader {
  private isReading = false
  private isStale = false
  private isLive = true
  private readonly unsubscribe: () => void

  constructor(
    private readonly source: Source,
    private readonly sessionId: string,
    private readonly limit: number,
    private readonly onRead: (snapshot: ConversationSnapshot) => void,
  ) {
    // Subscribed before the first read, so that a change during it isn't missed.
    this.unsubscribe = source.subscribe(sessionId, this.read)
    this.read()
  }

  read = (): void => {
    if (this.isReading) this.isStale = true
    else void this.readOnce()
  }

  private async readOnce(): Promise<void> {
    this.isReading = true
    // Cleared before the request: a notice that comes while it runs must set it again.
    this.isStale = false
    try {
      const snapshot = await this.source.getConversation(this.sessionId, this.limit)
      if (this.isLive) this.onRead(snapshot)
    } catch (error) {
      console.error('[chat] conversation read failed', error)
    }
    this.isReading = false
    if (this.isStale && this.isLive) await this.readOnce()
  }

  end(): void {
    // A read under way isn't aborted; its snapshot is dropped when it arrives.
    this.isLive = false
    this.unsubscribe()
  }
}
