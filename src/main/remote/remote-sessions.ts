import type { RemoteConnectionInfo } from '../../shared/remote/connection'

/** The connections of sessions on other machines. None can be started yet. */
export class RemoteSessions {
  /** By session. */
  infos(): Record<string, RemoteConnectionInfo> {
    return {}
  }
}
