/*
 * Binds the windows' requests about other machines to the host store, the ssh configuration and
 * the session connections passed in as `deps`. The handlers hold no state of their own and ask the
 * store or the sessions at the time of each call. Several foreseeable failures come back as values
 * the page can show: an error text, an empty list or null.
 */
import { readFile } from 'node:fs/promises'
import type { Caller, WindowRequests } from '../../bridge/types'
import type { RemoteTarget } from '../../shared/records/workspaces'
import { remoteHostDestination } from '../../shared/remote/host-name'
import {
  REMOTE_HOST_ERROR_TEXT,
  type RemoteHostAnswer,
  type RemoteHostChange,
} from '../../shared/remote/hosts'
import type { RemoteTmuxListing } from '../../shared/remote/tmux'
import type { RemoteSessions } from './connection/remote-sessions'
import { checkRemoteHost } from './hosts/host-check'
import type { RemoteHostStore } from './hosts/remote-host-store'
import { importableAliases, sshConfigHosts } from './hosts/ssh-config'

interface RemoteRequestDependencies {
  hosts: RemoteHostStore
  sessions: RemoteSessions
  ssh: string
  sshConfigPath: string
  home: string
  listTmuxSessions(host: string): Promise<RemoteTmuxListing>
  /** How a session begins on its host; null for one of this machine. */
  startOf(sessionId: string): RemoteTarget | null
  isMainWindow(caller: Caller): boolean
}

/** What the pages ask about other machines and the sessions on them. */
export function registerRemoteRequests(requests: WindowRequests, deps: RemoteRequestDependencies): void {
  const { hosts, sessions, ssh, home } = deps
  requests.handle('listRemoteHosts', () => hosts.list())
  requests.handle('addRemoteHost', (_caller, input) => answer(hosts.add(input)))
  requests.handle('updateRemoteHost', (_caller, id, input) => answer(hosts.update(id, input)))
  requests.handle('removeRemoteHost', (_caller, id) => hosts.remove(id))
  requests.handle('listSshHosts', async () => {
    // A file that is missing or can't be read counts as empty text, so the request still answers
    // for somebody without an ssh configuration.
    const config = await readFile(deps.sshConfigPath, 'utf8').catch(() => '')
    return importableAliases(sshConfigHosts(config), hosts.list())
  })
  requests.handle('checkRemoteHost', async (_caller, id) => {
    const host = hosts.list().find(host => host.id === id)
    // The page may still show a host that was removed meanwhile. Nothing was dialled then, hence 0
    // ms.
    if (!host) return { connected: false, error: REMOTE_HOST_ERROR_TEXT.not_found, tookMs: 0 }
    return checkRemoteHost(remoteHostDestination(host.target) ?? '', { ssh, home })
  })
  requests.handle('listRemoteTmuxSessions', (_caller, host) => deps.listTmuxSessions(host))
  requests.handle('getRemoteLaunchCommand', (_caller, sessionId) => {
    const start = deps.startOf(sessionId)
    try {
      // Null stands for a session of this machine as well as for a launcher that failed; only the
      // log tells them apart.
      return start && sessions.launchCommand(sessionId, start)
    } catch (error) {
      console.error('[remote] could not write the launcher:', error)
      return null
    }
  })
  requests.handle('getRemoteSessionStates', () => sessions.infos())
  requests.handle('remoteRetryNow', (_caller, sessionId) => sessions.retry(sessionId, 'person'))
  requests.listen('remoteNetworkOnline', caller => {
    // Several windows may report the same return of the network. Heeding the main one alone keeps
    // that from starting several rounds of retries.
    if (deps.isMainWindow(caller)) void sessions.retryAll('wake')
  })
}

/**
 * A failure keeps its error code and gains the text for it; a success passes unchanged.
 */
function answer(change: RemoteHostChange): RemoteHostAnswer {
  return change.ok ? change : { ...change, message: REMOTE_HOST_ERROR_TEXT[change.error] }
}
