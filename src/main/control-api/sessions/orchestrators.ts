const ORCHESTRATOR_SWEEP_MS = 60_000
const ORCHESTRATOR_IDLE_MS = 30 * 60_000

interface Orchestrator {
  since: number
  lastSeen: number
  client: string
}

/** Which sessions open others, and which were opened so. After a restart nobody is left who did. */
export class Orchestrators {
  private readonly masters = new Map<string, Orchestrator>()
  /** Opened session to its opener. */
  private readonly openers = new Map<string, string>()
  private sweepTimer: NodeJS.Timeout | undefined

  recordOpened(callerId: string, openedId: string, client: string): void {
    if (callerId === openedId) return
    const now = Date.now()
    const known = this.masters.get(callerId)
    this.masters.set(callerId, { since: now, client, ...known, lastSeen: now })
    this.openers.set(openedId, callerId)
    this.sweepTimer ??= setInterval(() => this.sweep(), ORCHESTRATOR_SWEEP_MS).unref()
  }

  /** A session makes itself heard. */
  noteCaller(callerId: string): void {
    const master = this.masters.get(callerId)
    if (master) master.lastSeen = Date.now()
  }

  describe(sessionId: string): (Orchestrator & { openedCount: number }) | null {
    const master = this.masters.get(sessionId)
    if (!master) return null
    const openedCount = [...this.openers.values()].filter(opener => opener === sessionId).length
    return { ...master, openedCount }
  }

  openerOf(sessionId: string): string | null {
    return this.openers.get(sessionId) ?? null
  }

  /** The session's shell has ended, and with it whoever opened others from there. */
  ended(sessionId: string): void {
    this.masters.delete(sessionId)
    this.restIfEmpty()
  }

  forget(sessionId: string): void {
    this.openers.delete(sessionId)
    this.ended(sessionId)
  }

  clear(): void {
    this.openers.clear()
    this.masters.clear()
    this.restIfEmpty()
  }

  private sweep(): void {
    const oldest = Date.now() - ORCHESTRATOR_IDLE_MS
    for (const [id, { lastSeen }] of this.masters) if (lastSeen < oldest) this.masters.delete(id)
    this.restIfEmpty()
  }

  private restIfEmpty(): void {
    if (this.masters.size > 0) return
    clearInterval(this.sweepTimer)
    this.sweepTimer = undefined
  }
}
