import { RemoteHostStore } from '../remote/remote-host-store'
import { RemoteSessions } from '../remote/remote-sessions'
import type { Services } from './services'

/** Other machines, and the sessions on them. */
export function composeRemote({ messages }: Services): void {
  const hosts = new RemoteHostStore()
  const sessions = new RemoteSessions()
  messages.handle('listRemoteHosts', () => hosts.list())
  messages.handle('getRemoteSessionStates', () => sessions.infos())
}
