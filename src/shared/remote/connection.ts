import type { RemoteTarget } from '../records/workspaces'

/** How the connection of a remote session's terminal stands in this run. Times are in milliseconds. */
export interface RemoteConnectionInfo {
  state: RemoteConnectionState
  since: number
  retryAt?: number
  restartedAt?: number
  /** Without tmux on the host, the session that ran before had ended with its connection. */
  endedWithLine?: boolean
  /** What was typed right before the connection was lost may have reached no machine. */
  keysLostAt?: number
}

export type RemoteConnectionState = 'connecting' | 'connected' | 'waiting' | 'failing'

/** No info: the terminal is gone. */
export interface RemoteStateNotice {
  sessionId: string
  info: RemoteConnectionInfo | null
}

/** The agent of a session on another machine has begun a conversation. */
export interface RemoteConversationNotice {
  workspaceId: string
  sessionId: string
  conversation: NonNullable<RemoteTarget['conversation']>
}
