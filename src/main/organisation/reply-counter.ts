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
    private readonly read: (childId: string, forkedAt: number) => Promise<number | undefined>,
    private readonly now = Date.now,
  ) {}

  /** As it was counted last; undefined when nobody can tell. */
  known(childId: string, forkedAt: number): number | undefined {
    const known = this.counts.get(childId)
    return known?.forkedAt === forkedAt ? known.count : undefined
  }

  async update(childId: string, forkedAt: number, lastOutputAt: number): Promise<void> {
    const known = this.counts.get(childId)
    const isSettling = lastOutputAt > 0 && this.now() - lastOutputAt < REPLY_SETTLE_MS
    if (known?.at === lastOutputAt && known.forkedAt === forkedAt && !isSettling) return
    const count = await this.read(childId, forkedAt)
    if (!this.counts.has(childId) && this.counts.size >= REPLY_CACHE_MAX) this.counts.clear()
    this.counts.set(childId, { at: lastOutputAt, forkedAt, count })
  }
}
