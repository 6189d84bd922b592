import type { Services } from './services'

/** Drops everything that is kept of a session beside its record, which is still stored when this is called. */
export function forgetSession(services: Services, id: string): void {
  const { terminals, organisation, agents, sessionSyncs, phone } = services
  terminals.scrollback.forget(id)
  terminals.eventLog.forget(id)
  organisation.forgetSession(id)
  agents.captures.stopCodexCapture(id)
  agents.restores.pendingSessionRestores.delete(id)
  sessionSyncs.forget(id)
  phone.forgetSession(id)
}
