import type { SidebarFolder, TerminalSession, Workspace } from '../records/workspaces'

/** Tells the windows what was changed outside them; the records are stored already. */
export type ControlApiSessionEvent =
  | {
      type: 'opened'
      workspaceId: string
      sessionId: string
      session: TerminalSession
      /** Only when it was made for this session, which it holds already. */
      workspace?: Workspace
      /** Only when it was made for that workspace. */
      folder?: SidebarFolder
      focus?: boolean
    }
  | {
      type: 'updated'
      workspaceId: string
      sessionId: string
      session: TerminalSession
      memoWritten?: boolean
    }
  | { type: 'closed'; workspaceId: string; sessionId: string; byPhone?: boolean }
  | {
      type: 'focus'
      workspaceId: string
      sessionId: string
      terminal?: { command?: string }
      /** The person has pressed what leads there. */
      isAskedFor?: boolean
    }
  | { type: 'workspaceMoved'; workspaceId: string; workspace: Workspace }
  | { type: 'workspaceRemoved'; workspaceId: string }
