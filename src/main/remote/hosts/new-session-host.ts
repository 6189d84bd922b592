import type { RemoteTarget, TmuxReference, Workspace } from '../../../shared/records/workspaces'
import { remoteHostDestination } from '../../../shared/remote/host-name'
import { REMOTE_TMUX_SOCKET, remoteTmuxSessionFor } from '../../../shared/remote/tmux'
import type { ResolvedHost } from '../../records/add-session'
import type { RemoteHostStore } from './remote-host-store'

/** The machine that a new session names. A text that names no saved host is what ssh is to be called with. */
export function resolveNewSessionHost(
  hosts: Pick<RemoteHostStore, 'list' | 'find'>,
  { hostId, host }: { hostId?: unknown; host?: unknown },
): ResolvedHost {
  const isById = typeof hostId === 'string' && hostId !== ''
  if (!isById && typeof host !== 'string') return { ok: false, error: 'unknown_host' }
  const saved = isById ? hosts.list().find(({ id }) => id === hostId) : hosts.find(host as string)
  if (!saved)
    return isById ? { ok: false, error: 'unknown_host' } : { ok: true, host: (host as string).trim() }
  if (!saved.enabled) return { ok: false, error: 'host_disabled' }
  const destination = remoteHostDestination(saved.target)
  if (destination === null) return { ok: false, error: 'unknown_host' }
  const { id, defaultCwd, claudeAccount } = saved
  return { ok: true, host: destination, hostId: id, defaultCwd, claudeAccount }
}

/** The stored sessions that run on other machines. */
export function remoteSessionsOf(
  workspaces: readonly Workspace[],
): { sessionId: string; workspaceId: string; target: RemoteTarget }[] {
  return workspaces.flatMap(workspace =>
    workspace.sessions.flatMap(({ id, remote }) =>
      remote ? [{ sessionId: id, workspaceId: workspace.id, target: remote }] : [],
    ),
  )
}

/** The tmux sessions of a host that stored sessions show. */
export function heldTmuxSessions(workspaces: readonly Workspace[], host: string): TmuxReference[] {
  return remoteSessionsOf(workspaces).flatMap(({ target, sessionId }) => {
    const tmux = remoteTmuxSessionFor(target, sessionId)
    // A host may be known by several names. What Orvane calls its own sessions, nothing else is called anywhere.
    return target.host === host || tmux.socket === REMOTE_TMUX_SOCKET ? [tmux] : []
  })
}
