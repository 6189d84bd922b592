import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ConversationSnapshot } from '../../../../shared/conversation/snapshot'

type Source = Pick<ChatTransport, 'getConversation' | 'subscribe'>

/** Reads one conversation at each change, never twice at a time. However much changes during a read, one more follows. */
export class ConversationReader {
  private isReading = false
  private isStale = false
  private isLive = true
  /** Those that wait for the next read. */
  private waiting: (() => void)[] = []
  private readonly unsubscribe: () => void

  constructor(
    private readonly source: Source,
    private readonly sessionId: string,
    private readonly limit: number,
    private readonly onRead: (snapshot: ConversationSnapshot) => void,
  ) {
    this.unsubscribe = source.subscribe(sessionId, this.read)
    void this.read()
  }

  /** Ends once the conversation was read as it is now, or could not be. */
  read = (): Promise<void> =>
    new Promise(resolve => {
      this.waiting.push(resolve)
      if (this.isReading) this.isStale = true
      else void this.readOnce()
    })

  private async readOnce(): Promise<void> {
    this.isReading = true
    this.isStale = false
    const waiting = this.waiting.splice(0)
    try {
      const snapshot = await this.source.getConversation(this.sessionId, this.limit)
      if (this.isLive) this.onRead(snapshot)
    } catch (error) {
      console.error('[chat] conversation read failed', error)
    }
    for (const go of waiting) go()
    this.isReading = false
    if (this.isStale && this.isLive) await this.readOnce()
  }

  end(): void {
    this.isLive = false
    for (const go of this.waiting.splice(0)) go()
    this.unsubscribe()
  }
}
