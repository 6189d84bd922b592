import type { MouseEvent } from 'react'
import { create } from 'zustand'
import { changeModel } from '../model/model'
import { type MenuPoint, menuPointOf } from '../ui/layers/menu-point'

/** The menu that is open, and what it is about. */
export interface OpenMenu {
  kind: 'workspace' | 'worktree' | 'branch' | 'session' | 'folder' | 'session-folder' | 'no-folder'
  id: string
  at: MenuPoint
  /** What the list shows of a folder. */
  sessionIds?: readonly string[]
  /** The row that it was opened from: a search may show a session twice. */
  row?: string
}

/** The dialog that is open. */
export type OpenDialog =
  | { kind: 'new-folder'; of: 'workspaces' | 'sessions' }
  /** After a refusal, with what was typed and the reason. */
  | { kind: 'new-worktree'; workspaceId: string; branchName?: string; problem?: string }
  /** The new session is filed in the folder, if there is one. */
  | { kind: 'new-session'; folderId: string | null }
  | { kind: 'connect-conversation'; sessionId: string }

/** What the person is doing in the sidebar. */
interface SidebarState {
  menu: OpenMenu | null
  dialog: OpenDialog | null
  /** The session or folder whose name is being edited. */
  renamingId: string | null
  /** The row that has the field, where others may show the same session. */
  renamingRow: string | null
  /** What is in that field; null as long as nobody typed. */
  renamingText: string | null
  /** The session whose row is being dragged. */
  draggingId: string | null
  /** The session folder that is being dragged among the others. */
  draggingFolderId: string | null
  /** The sessions ticked in the list of all, in the order in which they were. */
  pickedIds: readonly string[]
  /** What the search field holds; null while it is closed. */
  query: string | null
  /** Each request for the search takes the keyboard into the field again. */
  searchRequests: number
  /** The session that was looked up, for as long as its row is marked. */
  revealedId: string | null
}

const NOTHING: SidebarState = {
  menu: null,
  dialog: null,
  renamingId: null,
  renamingRow: null,
  renamingText: null,
  draggingId: null,
  draggingFolderId: null,
  pickedIds: [],
  query: null,
  searchRequests: 0,
  revealedId: null,
}

export const useSidebar = create<SidebarState>(() => NOTHING)

export const changeSidebar = useSidebar.setState

export function openMenu(
  event: MouseEvent,
  kind: OpenMenu['kind'],
  id: string,
  more?: Pick<OpenMenu, 'sessionIds' | 'row'>,
): void {
  changeSidebar({ menu: { kind, id, at: menuPointOf(event), ...more } })
}

/** Only that menu: one that waited for an answer may close when another is open already. */
export function closeMenu(closing: OpenMenu): void {
  changeSidebar(({ menu }) => (menu === closing ? { menu: null } : {}))
}

export const openDialog = (dialog: OpenDialog) => changeSidebar({ dialog })
export const closeDialog = () => changeSidebar({ dialog: null })

/** Null ends it. */
export function editName(renamingId: string | null, renamingRow: string | null = null): void {
  changeSidebar({ renamingId, renamingRow, renamingText: null })
}

export function togglePick(sessionId: string): void {
  changeSidebar(({ pickedIds }) => ({
    pickedIds: pickedIds.includes(sessionId)
      ? pickedIds.filter(id => id !== sessionId)
      : [...pickedIds, sessionId],
  }))
}

export const clearPicks = () => changeSidebar({ pickedIds: [] })

/** Opens the sidebar and its search. What it holds already is selected, so that typing replaces it. */
export function requestSidebarSearch(): void {
  changeSidebar(({ query, searchRequests }) => ({ query: query ?? '', searchRequests: searchRequests + 1 }))
  changeModel({ isSidebarOpen: true })
}

export const closeSearch = () => changeSidebar({ query: null })

export const forgetSidebarState = () => changeSidebar(NOTHING)
