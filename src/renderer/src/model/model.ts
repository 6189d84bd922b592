import type { ReactNode } from 'react'
import { create } from 'zustand'
import { type AppSettings, DEFAULT_SETTINGS } from '../../../shared/records/settings'
import type { SidebarFolder, Workspace } from '../../../shared/records/workspaces'
import type { SessionStatuses } from './session-status'
import type { SplitLayout } from './split/split-rules'
import type { PageTabRecord } from './tabs/page-tabs'

/** What the map shows: every session, or those around one. */
export interface MapScope {
  /** The session in the middle; null for all sessions. */
  around: string | null
  /** How the sessions around one are shown. */
  view: 'list' | 'map'
}

/**
 * The window's copy of what the main process stores, and what this window shows of it. Components read it
 * through `useWindow`; only the functions in this folder's neighbours change it.
 */
export interface WindowModel {
  workspaces: readonly Workspace[]
  folders: readonly SidebarFolder[]
  /** The order that the person gave the workspaces here; those it doesn't name come after. */
  workspaceOrder: readonly string[]
  /** The same for the sessions of each workspace. */
  sessionOrders: Readonly<Record<string, readonly string[] | undefined>>
  settings: AppSettings
  /** The first load has ended, well or not. */
  sessionsRestored: boolean

  activeWorkspaceId: string | null
  /** What is on screen while there is no split. */
  activeSessionId: string | null
  splitLayout: SplitLayout | null
  activeSplitIndex: number
  /** In the order in which they were opened, as far as nobody arranged them. */
  pageTabs: readonly PageTabRecord[]
  /** The page that covers the sessions. */
  activePageId: string | null
  /** The session that each page shows beside itself. */
  pagePeeks: Readonly<Record<string, string | undefined>>
  /** It outlives the map's tab. */
  mapScope: MapScope
  /** The sessions that the grid window shows. The main one covers them and leaves their size to it. */
  gridViewSessionIds: readonly string[]
  /** What the agent in each session is doing. */
  sessionStatuses: SessionStatuses
  /** Shown as soon as it is among the workspaces. */
  pendingFocusSessionId: string | null

  isSidebarOpen: boolean
  sidebarWidth: number
  terminalFontSize: number
  /** Null while it is the one of the settings. */
  chatFontSize: number | null
  sessionLinkNotice: string | null
  confirmation: Confirmation | null
}

/** A question about something that cannot be undone. */
export interface Confirmation {
  title: string
  /** What happens then, and what is lost. */
  message: ReactNode
  /** What the button does, such as "Delete Worktree". */
  confirmText: string
  /** Something is lost for good. */
  isDangerous: boolean
  onConfirm(): void
}

export const useWindow = create<WindowModel>(() => ({
  workspaces: [],
  folders: [],
  workspaceOrder: [],
  sessionOrders: {},
  settings: DEFAULT_SETTINGS,
  sessionsRestored: false,
  activeWorkspaceId: null,
  activeSessionId: null,
  splitLayout: null,
  activeSplitIndex: 0,
  pageTabs: [],
  activePageId: null,
  pagePeeks: {},
  mapScope: { around: null, view: 'list' },
  gridViewSessionIds: [],
  sessionStatuses: {},
  pendingFocusSessionId: null,
  isSidebarOpen: true,
  sidebarWidth: 256,
  terminalFontSize: 14,
  chatFontSize: null,
  sessionLinkNotice: null,
  confirmation: null,
}))

/** The size of the text in this window's chats. */
export const useChatFontSize = () => useWindow(model => model.chatFontSize ?? model.settings.fontSize)

export const readModel = useWindow.getState
export const changeModel = useWindow.setState

/** Calls back with a value of the model, now and whenever it changes. */
export function follow<Value>(
  select: (model: WindowModel) => Value,
  listener: (value: Value) => void,
): () => void {
  let last = select(readModel())
  listener(last)
  return useWindow.subscribe(model => {
    const value = select(model)
    if (Object.is(value, last)) return
    last = value
    listener(value)
  })
}
