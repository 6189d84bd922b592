import {
  normalizeSessionTabs,
  pruneSessionTabs,
  type SessionTabState,
  withTabIds,
} from '../../shared/organisation/session-tabs'
import type { RecordStore } from '../records/store'

/** The main window's session tabs, kept between runs. The window builds them. */
export class SessionTabs {
  constructor(private readonly store: RecordStore) {}

  get(): SessionTabState {
    return normalizeSessionTabs(this.store.get('sessionTabs'))
  }

  set(state: unknown): void {
    this.store.set('sessionTabs', normalizeSessionTabs(state))
  }

  forget(sessionId: string): void {
    this.keep(id => id !== sessionId)
  }

  /** Drops the tabs of sessions that no longer exist. */
  prune(existing: ReadonlySet<string>): void {
    this.keep(id => existing.has(id))
  }

  private keep(stays: (id: string) => boolean): void {
    const state = this.get()
    const ids = pruneSessionTabs(state.ids, stays)
    if (ids !== state.ids) this.store.set('sessionTabs', withTabIds(state, ids))
  }
}
