import type { WindowRequests } from '../../bridge/types'
import type { RemoteHostStore } from './remote-host-store'
import type { RemoteSessions } from './remote-sessions'

/** What the pages ask about other machines and the sessions on them. */
export function registerRemoteRequests(
  requests: WindowRequests,
  hosts: RemoteHostStore,
  sessions: RemoteSessions,
): void {
  requests.handle('listRemoteHosts', () => hosts.list())
  requests.handle('getRemoteSessionStates', () => sessions.infos())
}
