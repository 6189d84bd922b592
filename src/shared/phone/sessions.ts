import type { AgentKind } from '../agents'
import type { SessionRole } from '../records/workspaces'
import type { RemoteConnectionState } from '../remote/connection'
import type { ScreenState } from '../session-screen-status'

/** All that a phone lists, in the order of the sidebar. */
export interface PhoneSessionsResponse {
  sessions: PhoneSessionRow[]
  /** The logos of the templates that rows name, as PNG data URLs. */
  templateLogos?: Record<string, string>
  /** Those with a session in them that is listed. */
  sessionFolders: PhoneSessionFolder[]
  /** Where a session may be moved to. */
  allSessionFolders?: PhoneSessionFolder[]
  /** How the sessions are related; missing when the person wants to see no tree. */
  tree?: { rows: { id: string; depth: number }[]; unlinked: string[] }
}

export interface PhoneSessionFolder {
  id: string
  name: string
}

/** "stopped": no terminal runs. "exited": its program has ended. */
export type PhoneSessionState = 'stopped' | 'exited' | ScreenState

export interface PhoneSessionRow {
  id: string
  name: string
  workspaceId: string
  workspaceName: string
  agent: AgentKind | null
  state: PhoneSessionState
  /** What a waiting agent asks, without secrets. */
  question?: string
  error?: string
  /** When a turn ended that nobody has seen at the computer, by its clock. */
  doneAt?: number
  sessionFolderId?: string
  /** The machine that a remote session runs on. */
  host?: string
  hostState?: RemoteConnectionState
  pinned?: true
  /** How many pages of its memo hold a text. */
  memoPages?: number
  icon?: 'role' | 'logo' | 'ai'
  templateId?: string
  workRole?: SessionRole
  /** Lists leave it out. */
  thread?: true
  /** The session from whose answer a reply thread was forked. */
  threadOf?: string
}
