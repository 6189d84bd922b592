import type { RecordStore } from '../records/store'

const RECENT_SESSIONS_MAX = 20

/** The sessions that the person looked at last, the latest first. */
export class RecentSessions {
  constructor(private readonly store: RecordStore) {}

  list(): string[] {
    return this.store.get('recentSessions') ?? []
  }

  push(sessionId: string): void {
    const ids = this.list()
    if (ids[0] === sessionId) return
    this.write([sessionId, ...ids.filter(id => id !== sessionId)].slice(0, RECENT_SESSIONS_MAX))
  }

  forget(sessionId: string): void {
    this.keep(id => id !== sessionId)
  }

  /** Drops the sessions that no longer exist. */
  prune(existing: ReadonlySet<string>): void {
    this.keep(id => existing.has(id))
  }

  private keep(stays: (id: string) => boolean): void {
    const ids = this.list()
    if (!ids.every(stays)) this.write(ids.filter(stays))
  }

  private write(ids: string[]): void {
    this.store.set('recentSessions', ids)
  }
}
