import { type ChatThreadSources, pollChatThreadChanges } from './chat-threads'

const POLL_MS = 1000

/** Notices when the list of all threads changes, for as long as a window shows it. */
export class ThreadWatch {
  /** How often each page asked to hear of it. */
  private readonly subscriptions = new Map<number, number>()
  private shown: string | null = null
  private timer: NodeJS.Timeout | undefined

  constructor(
    private readonly anchoredParents: () => ReadonlySet<string>,
    private readonly sources: ChatThreadSources,
    private readonly onChanged: () => void,
  ) {}

  subscribe(pageId: number): void {
    // What the page reads from now on is at least as new as this.
    if (this.subscriptions.size === 0) this.look()
    this.subscriptions.set(pageId, (this.subscriptions.get(pageId) ?? 0) + 1)
    this.timer ??= setInterval(() => this.look() && this.onChanged(), POLL_MS)
  }

  unsubscribe(pageId: number): void {
    const count = this.subscriptions.get(pageId) ?? 0
    if (count > 1) this.subscriptions.set(pageId, count - 1)
    else this.forgetPage(pageId)
  }

  /** A page that is gone takes nothing back itself. */
  forgetPage(pageId: number): void {
    this.subscriptions.delete(pageId)
    if (this.subscriptions.size === 0) this.stop()
  }

  stop(): void {
    clearInterval(this.timer)
    this.timer = undefined
  }

  private look(): boolean {
    const all = { previous: this.shown }
    const changes = pollChatThreadChanges([], this.anchoredParents(), new Map(), this.sources, all)
    this.shown = changes.all!.snapshot
    return changes.all!.changed
  }
}
