import type { MouseEvent } from 'react'
import { create } from 'zustand'
import { type MenuPoint, menuPointOf } from '../ui/layers/menu-point'

/** The menu that is open, and what it is about. */
export interface OpenMenu {
  kind: 'workspace' | 'worktree' | 'session' | 'folder'
  id: string
  at: MenuPoint
}

/** What the person is doing in the sidebar. */
interface SidebarState {
  menu: OpenMenu | null
  /** The session or folder whose name is being edited. */
  renamingId: string | null
}

const NOTHING: SidebarState = { menu: null, renamingId: null }

export const useSidebar = create<SidebarState>(() => NOTHING)

export function openMenu(event: MouseEvent, kind: OpenMenu['kind'], id: string): void {
  useSidebar.setState({ menu: { kind, id, at: menuPointOf(event) } })
}

/** Only that menu: one that waited for an answer may close when another is open already. */
export function closeMenu(closing: OpenMenu): void {
  useSidebar.setState(({ menu }) => (menu === closing ? { menu: null } : {}))
}

/** Null ends it. */
export function editName(renamingId: string | null): void {
  useSidebar.setState({ renamingId })
}

export function forgetSidebarState(): void {
  useSidebar.setState(NOTHING)
}
