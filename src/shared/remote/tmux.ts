import type { RemoteTarget, TmuxReference } from '../records/workspaces'

/** Names the socket of Orvane's own tmux server on each host. */
export const REMOTE_TMUX_SOCKET = 'orvane'

/** The first tmux that finds a session by its whole name, and knows all options that ours get. */
export const OLDEST_TMUX = '2.1'

/** By tmux's own words for its version. One that names no number is newer. */
export const isTmuxTooOld = (version: string): boolean =>
  Number(/^tmux (\d+\.\d+)/.exec(version)?.[1]) < Number(OLDEST_TMUX)

/** A tmux session that runs on a host, and that no session shows yet. */
export interface RemoteTmuxSession extends TmuxReference {
  /** How many terminals show it there. */
  attached: number
  /** In seconds since the epoch. */
  created: number
}

export interface RemoteTmuxListing {
  sessions: RemoteTmuxSession[]
  error?: string
}

export const isValidTmuxName = (name: unknown): name is string =>
  typeof name === 'string' && /^[A-Za-z0-9_-]{1,64}$/.test(name)

/** The tmux session on the host that a session shows: the one that it attached, or its own. */
export function remoteTmuxSessionFor({ tmux }: RemoteTarget, sessionId: string): TmuxReference {
  return tmux ?? { socket: REMOTE_TMUX_SOCKET, name: remoteTmuxSessionName(sessionId) }
}

function remoteTmuxSessionName(sessionId: string): string {
  return `orva-${sessionId.replace(/[^A-Za-z0-9]/g, '').slice(0, 8)}`
}
