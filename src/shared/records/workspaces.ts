import type { AgentKind } from '../agents'

/** What a session is for; the order is the one shown everywhere. */
export type SessionRole = 'lead' | 'work' | 'talk' | 'watch'

/** Set by the control API on what an agent opened or drives. */
interface AiControl {
  client: string
  since: number
}

interface AiRegistration extends AiControl {
  /** Removed together with its last session. */
  ephemeral?: boolean
}

export interface TmuxReference {
  socket: 'orvane' | 'default'
  name: string
}

export interface RemoteClaudeAccount {
  via: 'oxsw' | 'fixed'
  name?: string
  note?: 'oxsw_missing' | 'oxsw_failed' | 'no_active_alias'
}

/** Where a remote session runs. */
export interface RemoteTarget {
  host: string
  hostId?: string
  cwd?: string
  command?: string
  claudeAccount?: RemoteClaudeAccount
  /** A tmux session that already runs on the host. */
  tmux?: TmuxReference
  /** Of the agent that runs there, or did last. `command` started that, if not the session's own. */
  conversation?: { agent: 'claude'; id: string; folder?: string; command?: string }
}

/** The conversation that a session's agent has, and how it goes on there. */
export type ConversationLink = Pick<
  TerminalSession,
  'cliSessionId' | 'cliToolName' | 'cliCommand' | 'cliFolder'
>

/** One session of a workspace. Its id is also the id of its terminal. */
export interface TerminalSession {
  id: string
  name: string
  cwd: string
  type: 'regular'
  /** Typed into the new terminal; never stored together with `remote`. */
  initialCommand?: string
  remote?: RemoteTarget
  templateId?: string
  /** The window opens this new session in the chat view once, then clears the mark. */
  openInChat?: true
  aiControl?: AiControl
  sessionFolderId?: string
  /** A background session of a scheduled prompt. */
  hidden?: true
  role?: SessionRole
  tags?: string[]
  memo?: string
  memoPages?: string[]
  isPinned?: true
  cliToolName?: AgentKind
  cliSessionId?: string
  cliCommand?: string
  /** Where that agent runs, unless it is `cwd`. */
  cliFolder?: string
  /** What was linked before and isn't on the disk now, the latest first. */
  missingLinks?: ConversationLink[]
}

/** A project folder shown in the sidebar. */
export interface Workspace {
  id: string
  name: string
  path: string
  sessions: TerminalSession[]
  createdAt: number
  isHome?: true
  isPlayground?: true
  isPinned?: boolean
  folderId?: string
  /** Together with `branchName`: a git worktree of that workspace. */
  parentWorkspaceId?: string
  branchName?: string
  /** The branch the worktree was made from; only when Orvane made it. */
  baseBranch?: string
  /** Where in a worktree its sessions begin: the place of the project that it belongs to in the repository. */
  subFolder?: string
  aiRegistration?: AiRegistration
}

/** Groups workspaces in the sidebar. */
export interface SidebarFolder {
  id: string
  name: string
  isExpanded: boolean
  createdAt: number
}

export interface CustomTemplate {
  id: string
  name: string
  icon?: string
  description?: string
  command: string
  openIn?: 'terminal' | 'chat'
  /** A 32 by 32 PNG picture as a data URL. */
  logo?: string
}
