import { randomUUID } from 'node:crypto'
import { inGivenOrder } from '../../shared/records/order'
import type { SidebarFolder } from '../../shared/records/workspaces'
import { type RecordStore, storedWorkspaces } from './store'

export function getFolders(store: RecordStore): SidebarFolder[] {
  return store.get('folders') ?? []
}

export function createFolder(store: RecordStore, name: string): SidebarFolder {
  const folder = { id: randomUUID(), name, isExpanded: true, createdAt: Date.now() }
  store.set('folders', [...getFolders(store), folder])
  return folder
}

export function renameFolder(store: RecordStore, id: string, name: string): boolean {
  return changeFolder(store, id, folder => {
    folder.name = name
    return true
  })
}

/** The folder's workspaces stay, in no folder. */
export function removeFolder(store: RecordStore, id: string): true {
  const workspaces = storedWorkspaces(store)
  for (const workspace of workspaces) {
    if (workspace.folderId === id) delete workspace.folderId
  }
  // In one writing: no workspace may be left in a folder that is gone.
  store.change({ workspaces, folders: getFolders(store).filter(folder => folder.id !== id) })
  return true
}

/** Answers whether the folder is expanded now. */
export function toggleFolderExpanded(store: RecordStore, id: string): boolean {
  return changeFolder(store, id, folder => {
    folder.isExpanded = !folder.isExpanded
    return folder.isExpanded
  })
}

export function setFoldersExpanded(store: RecordStore, ids: string[], expanded: boolean): true {
  const folders = getFolders(store)
  for (const folder of folders) {
    if (ids.includes(folder.id)) folder.isExpanded = expanded
  }
  store.set('folders', folders)
  return true
}

export function reorderFolders(store: RecordStore, ids: string[]): true {
  store.set('folders', inGivenOrder(getFolders(store), ids))
  return true
}

function changeFolder(store: RecordStore, id: string, change: (folder: SidebarFolder) => boolean): boolean {
  const folders = getFolders(store)
  const folder = folders.find(folder => folder.id === id)
  if (!folder) return false
  const answer = change(folder)
  store.set('folders', folders)
  return answer
}
