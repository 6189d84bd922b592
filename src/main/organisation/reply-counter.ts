/** So long after its last output, a thread's record may still lack what its screen shows. */
const REPLY_SETTLE_MS = 5000
const REPLY_CACHE_MAX = 500

interface ReadCount {
  /** The thread's last output when it was counted. */
  at: number
  forkedAt: number
  count: number | undefined
}

/** Counts the replies in threads, and reads the conversation of a quiet one only once. */
export class ReplyCounter {
  private readonly counts = new Map<string, ReadCount>()

  constructor(
    private readonly read: (childId: string, forkedAt: number) => number | undefined,
    private readonly now = Date.now,
  ) {}

  count(childId: string, forkedAt: number, lastOutputAt: number): number | undefined {
    const known = this.counts.get(childId)
    const isSettling = lastOutputAt > 0 && this.now() - lastOutputAt < REPLY_SETTLE_MS
    if (known?.at === lastOutputAt && known.forkedAt === forkedAt && !isSettling) return known.count
    const count = this.read(childId, forkedAt)
    if (!known && this.counts.size >= REPLY_CACHE_MAX) this.counts.clear()
    this.counts.set(childId, { at: lastOutputAt, forkedAt, count })
    return count
  }

  forget(childId: string): void {
    this.counts.delete(childId)
  }
}
