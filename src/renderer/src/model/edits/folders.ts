import type { SidebarFolder } from '../../../../shared/records/workspaces'
import { changeModel } from '../model'
import { withWorkspace } from '../records'

function changeFolder(folderId: string, change: Partial<SidebarFolder>): void {
  changeModel(({ folders }) => ({
    folders: folders.map(folder => (folder.id === folderId ? { ...folder, ...change } : folder)),
  }))
}

export async function handleCreateFolder(name: string): Promise<void> {
  const folder = await window.api.createFolder(name)
  changeModel(({ folders }) => ({ folders: [...folders, folder] }))
}

export async function handleRenameFolder(folderId: string, name: string): Promise<void> {
  await window.api.renameFolder(folderId, name)
  changeFolder(folderId, { name })
}

/** The folder's workspaces stay, outside any folder. */
export async function handleRemoveFolder(folderId: string): Promise<void> {
  await window.api.removeFolder(folderId)
  changeModel(({ folders, workspaces }) => ({
    folders: folders.filter(folder => folder.id !== folderId),
    workspaces: workspaces.map(workspace =>
      workspace.folderId === folderId ? { ...workspace, folderId: undefined } : workspace,
    ),
  }))
}

export async function handleToggleFolderExpanded(folderId: string): Promise<void> {
  changeFolder(folderId, { isExpanded: await window.api.toggleFolderExpanded(folderId) })
}

export async function handleSetFoldersExpanded(
  folderIds: readonly string[],
  isExpanded: boolean,
): Promise<void> {
  if (folderIds.length === 0) return
  for (const id of folderIds) changeFolder(id, { isExpanded })
  await window.api.setFoldersExpanded([...folderIds], isExpanded)
}

/** No folder takes the workspace out of the one it is in. */
export async function handleMoveWorkspaceToFolder(
  workspaceId: string,
  folderId?: string | null,
): Promise<void> {
  await window.api.moveWorkspaceToFolder(workspaceId, folderId)
  changeModel(({ workspaces }) => ({
    workspaces: withWorkspace(workspaces, workspaceId, workspace => ({
      ...workspace,
      folderId: folderId || undefined,
    })),
  }))
}
