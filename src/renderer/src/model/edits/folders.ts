/*
 * Carries out edits of sidebar folders, and of which folder a workspace is filed in, in the main
 * process and in the window's model. Apart from expanding several folders at once, each handler
 * awaits the main process first, so a rejected call leaves the model as it was and reaches the
 * caller.
 */
import {
  expandedFolder,
  filedWorkspace,
  renamed,
  withFoldersExpanded,
  withoutFolder,
} from '../../../../shared/records/changes'
import { withRecord } from '../../../../shared/records/lists'
import type { SidebarFolder } from '../../../../shared/records/workspaces'
import { changeModel } from '../model'

function changeFolder(folderId: string, change: (folder: SidebarFolder) => SidebarFolder): void {
  changeModel(({ folders }) => ({ folders: withRecord(folders, folderId, change) }))
}

export async function handleCreateFolder(name: string): Promise<void> {
  const folder = await window.api.createFolder(name)
  changeModel(({ folders }) => ({ folders: [...folders, folder] }))
}

export async function handleRenameFolder(folderId: string, name: string): Promise<void> {
  await window.api.renameFolder(folderId, name)
  changeFolder(folderId, folder => renamed(folder, name))
}

export async function handleRemoveFolder(folderId: string): Promise<void> {
  await window.api.removeFolder(folderId)
  changeModel(model => withoutFolder(model, folderId))
}

export async function handleToggleFolderExpanded(folderId: string): Promise<void> {
  // The main process decides the new state, and the model takes its answer instead of flipping its
  // own value, which might differ.
  const isExpanded = await window.api.toggleFolderExpanded(folderId)
  changeFolder(folderId, folder => expandedFolder(folder, isExpanded))
}

export async function handleSetFoldersExpanded(
  folderIds: readonly string[],
  isExpanded: boolean,
): Promise<void> {
  if (folderIds.length === 0) return
  // Shown at once, before the main process has answered; if that call fails, the model keeps the
  // new state.
  changeModel(({ folders }) => ({ folders: withFoldersExpanded(folders, folderIds, isExpanded) }))
  await window.api.setFoldersExpanded([...folderIds], isExpanded)
}

export async function handleMoveWorkspaceToFolder(
  workspaceId: string,
  folderId?: string | null,
): Promise<void> {
  await window.api.moveWorkspaceToFolder(workspaceId, folderId)
  changeModel(({ workspaces }) => ({
    workspaces: withRecord(workspaces, workspaceId, workspace => filedWorkspace(workspace, folderId)),
  }))
}
