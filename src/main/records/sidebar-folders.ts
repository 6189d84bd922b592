/*
 * Keeps the sidebar's folders as one list in the store: each change reads the list, builds a new
 * one and writes it back whole. Changes to a single folder go through `changeFolder`, while
 * removal also touches the workspaces and so writes both together.
 */
import { randomUUID } from 'node:crypto'
import { expandedFolder, renamed, withFoldersExpanded, withoutFolder } from '../../shared/records/changes'
import { withRecord } from '../../shared/records/lists'
import { inGivenOrder } from '../../shared/records/order'
import type { SidebarFolder } from '../../shared/records/workspaces'
import { type RecordStore, storedWorkspaces } from './store'

export function getFolders(store: RecordStore): SidebarFolder[] {
  // The store has no default for folders, so a missing list counts as empty.
  return store.get('folders') ?? []
}

export function createFolder(store: RecordStore, name: string): SidebarFolder {
  const folder = { id: randomUUID(), name, isExpanded: true, createdAt: Date.now() }
  store.set('folders', [...getFolders(store), folder])
  return folder
}

export function renameFolder(store: RecordStore, id: string, name: string): boolean {
  return changeFolder(store, id, folder => renamed(folder, name)) !== null
}

export function removeFolder(store: RecordStore, id: string): true {
  // In one writing: no workspace may be left in a folder that is gone.
  store.change(withoutFolder({ workspaces: storedWorkspaces(store), folders: getFolders(store) }, id))
  return true
}

/** Answers whether the folder is expanded now. */
export function toggleFolderExpanded(store: RecordStore, id: string): boolean {
  // Flips the stored state, not one the window believes in. An unknown id answers false, just like
  // a folder that is now collapsed.
  const changed = changeFolder(store, id, folder => expandedFolder(folder, !folder.isExpanded))
  return changed?.isExpanded === true
}

export function setFoldersExpanded(store: RecordStore, ids: string[], expanded: boolean): true {
  store.set('folders', withFoldersExpanded(getFolders(store), ids, expanded))
  return true
}

export function reorderFolders(store: RecordStore, ids: string[]): true {
  store.set('folders', inGivenOrder(getFolders(store), ids))
  return true
}

/** Changes one folder and stores it. Answers the folder as it is now; null for an unknown one. */
function changeFolder(
  store: RecordStore,
  id: string,
  change: (folder: SidebarFolder) => SidebarFolder,
): SidebarFolder | null {
  const folders = getFolders(store)
  const folder = folders.find(folder => folder.id === id)
  // Leaves before the write, so an unknown id changes nothing in the store.
  if (!folder) return null
  const changed = change(folder)
  // Puts the changed folder in under the same id, in the list that was read above.
  store.set(
    'folders',
    withRecord(folders, id, () => changed),
  )
  return changed
}
