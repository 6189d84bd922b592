import type { ThreadLists } from './thread-lists'

const POLL_MS = 1000

interface ThreadWatchDependencies {
  lists: Pick<ThreadLists, 'changes'>
  /** The threads of a session changed, which this page shows. */
  onThreadsChanged(sessionId: string, pageId: number): void
  /** So did the list of all threads. */
  onListChanged(pageId: number): void
}

/** Notices when reply threads change, for as long as somebody shows them. */
export class ThreadWatch {
  /** How often each page asked to hear of a session's threads, by session. */
  private readonly ofSessions = new Map<string, PageCounts>()
  /** The same for the list of all threads. */
  private readonly ofList = new PageCounts()
  private readonly listeners = new Map<string, Set<() => void>>()
  /** What was shown at the last look. */
  private snapshots: ReadonlyMap<string, string> = new Map()
  private listSnapshot: string | null = null
  private timer: NodeJS.Timeout | undefined
  private isLooking = false
  private isOutdated = false

  constructor(private readonly deps: ThreadWatchDependencies) {}

  watch(pageId: number, sessionId: string): void {
    const pages = this.ofSessions.get(sessionId) ?? new PageCounts()
    this.ofSessions.set(sessionId, pages)
    pages.add(pageId)
    this.refresh()
  }

  unwatch(pageId: number, sessionId: string): void {
    this.ofSessions.get(sessionId)?.remove(pageId)
    this.refresh()
  }

  watchList(pageId: number): void {
    this.ofList.add(pageId)
    this.refresh()
  }

  unwatchList(pageId: number): void {
    this.ofList.remove(pageId)
    this.refresh()
  }

  /** A page that is gone takes nothing back itself. */
  forgetPage(pageId: number): void {
    this.ofList.forget(pageId)
    for (const pages of this.ofSessions.values()) pages.forget(pageId)
    this.refresh()
  }

  /** For who shows a session's threads outside the windows. Answers how to end it. */
  listen(sessionId: string, onChange: () => void): () => void {
    const listeners = this.listeners.get(sessionId) ?? new Set()
    this.listeners.set(sessionId, listeners.add(onChange))
    this.refresh()
    return () => {
      listeners.delete(onChange)
      this.refresh()
    }
  }

  /** Looks at once, such as after a new thread. */
  refresh(): void {
    for (const [id, pages] of this.ofSessions) if (pages.ids.size === 0) this.ofSessions.delete(id)
    for (const [id, listeners] of this.listeners) if (listeners.size === 0) this.listeners.delete(id)
    if (this.ofSessions.size + this.listeners.size + this.ofList.ids.size === 0) {
      this.stop()
    } else {
      this.timer ??= setInterval(() => void this.look(), POLL_MS).unref()
      this.isOutdated = true
      void this.look()
    }
  }

  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
    this.snapshots = new Map()
    this.listSnapshot = null
  }

  /** One look at a time: the first ones read many conversations. */
  private async look(): Promise<void> {
    if (this.isLooking) return
    this.isLooking = true
    try {
      do {
        this.isOutdated = false
        await this.compare()
      } while (this.isOutdated)
    } catch (error) {
      console.error('[chat-threads] Refresh failed:', error)
    } finally {
      this.isLooking = false
    }
  }

  private async compare(): Promise<void> {
    const parents = [...new Set([...this.ofSessions.keys(), ...this.listeners.keys()])]
    const isListOpen = this.ofList.ids.size > 0
    if (!isListOpen) this.listSnapshot = null
    const all = isListOpen ? { previous: this.listSnapshot } : undefined
    const changes = await this.deps.lists.changes(parents, this.snapshots, all)
    // Nobody watches any more.
    if (!this.timer) return
    this.snapshots = changes.snapshots
    this.listSnapshot = changes.all?.snapshot ?? null
    if (changes.all?.changed) for (const page of this.ofList.ids) this.deps.onListChanged(page)
    for (const sessionId of changes.changed) {
      for (const page of this.ofSessions.get(sessionId)?.ids ?? [])
        this.deps.onThreadsChanged(sessionId, page)
      for (const listener of this.listeners.get(sessionId) ?? []) listener()
    }
  }
}

/** Counts for each page how often it asked for something. */
class PageCounts {
  private readonly counts = new Map<number, number>()

  get ids(): ReadonlySet<number> {
    return new Set(this.counts.keys())
  }

  add(pageId: number): void {
    this.counts.set(pageId, (this.counts.get(pageId) ?? 0) + 1)
  }

  remove(pageId: number): void {
    const count = this.counts.get(pageId) ?? 0
    if (count > 1) this.counts.set(pageId, count - 1)
    else this.counts.delete(pageId)
  }

  forget(pageId: number): void {
    this.counts.delete(pageId)
  }
}
