import type { SidebarFolder, TerminalSession, Workspace } from './workspaces'

/**
 * What a change makes of a record. The main process stores it, and each window does the same to its copy once the main
 * process has answered.
 */

export const renamed = <Item extends { name: string }>(record: Item, name: string): Item => ({
  ...record,
  name,
})

export function pinnedSession(session: TerminalSession, isPinned: boolean): TerminalSession {
  const { isPinned: _, ...others } = session
  return isPinned ? { ...others, isPinned } : others
}

/** Without more pages, those after the first stay as they are. */
export function sessionWithMemo(
  { memoPages, ...session }: TerminalSession,
  memo: string,
  morePages = memoPages,
): TerminalSession {
  return { ...session, memo, ...(morePages?.length && { memoPages: morePages }) }
}

export const pinnedWorkspace = (workspace: Workspace, isPinned: boolean): Workspace => ({
  ...workspace,
  isPinned,
})

/** No folder takes the workspace out of the one it is in. */
export function filedWorkspace(workspace: Workspace, folderId?: string | null): Workspace {
  const { folderId: _, ...others } = workspace
  return folderId ? { ...others, folderId } : others
}

export const expandedFolder = (folder: SidebarFolder, isExpanded: boolean): SidebarFolder => ({
  ...folder,
  isExpanded,
})

export const withFoldersExpanded = (
  folders: readonly SidebarFolder[],
  ids: readonly string[],
  isExpanded: boolean,
): SidebarFolder[] =>
  folders.map(folder => (ids.includes(folder.id) ? expandedFolder(folder, isExpanded) : folder))

interface Filing {
  workspaces: readonly Workspace[]
  folders: readonly SidebarFolder[]
}

/** The folder's workspaces stay, in no folder. */
export function withoutFolder({ workspaces, folders }: Filing, folderId: string) {
  return {
    folders: folders.filter(folder => folder.id !== folderId),
    workspaces: workspaces.map(workspace =>
      workspace.folderId === folderId ? filedWorkspace(workspace) : workspace,
    ),
  }
}
