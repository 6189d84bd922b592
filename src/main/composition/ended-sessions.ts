import type { Services } from './services'

type Keepers = Pick<
  Services,
  | 'terminals'
  | 'remote'
  | 'status'
  | 'organisation'
  | 'agents'
  | 'sessionSyncs'
  | 'phone'
  | 'chats'
  | 'controlApi'
  | 'apiInputs'
>

/**
 * Drops everything that is kept of a session beside its record, which is still stored when this is called. Its terminal is for
 * the caller to kill.
 */
export function forgetSession(keepers: Keepers, id: string): void {
  const { terminals, remote, status, organisation, agents, sessionSyncs, phone, chats, controlApi } = keepers
  terminals.mirror.detach(id)
  remote.forgetSession(id)
  terminals.forgetSession(id)
  status.activities.forget(id)
  status.reported.forget(id)
  organisation.forgetSession(id)
  agents.captures.stopCodexCapture(id)
  agents.restores.pendingSessionRestores.delete(id)
  sessionSyncs.forget(id)
  phone.forgetSession(id)
  chats.forget(id)
  keepers.apiInputs.forget(id)
  controlApi.service.orchestrators.forget(id)
}
