import type { Services } from './services'

/** Drops everything that is kept of a session beside its record, which is still stored when this is called. */
export function forgetSession({ terminals, organisation, agents, phone }: Services, id: string): void {
  terminals.eventLog.forget(id)
  organisation.recentSessions.forget(id)
  organisation.sessionTabs.forget(id)
  agents.captures.stopCodexCapture(id)
  agents.restores.pendingSessionRestores.delete(id)
  phone.forgetSession(id)
}
