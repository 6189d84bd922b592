import { create } from 'zustand'
import { isSessionWorkRole } from '../../../shared/records/session-roles'
import type { SessionRole } from '../../../shared/records/workspaces'
import { handleRemoveSession } from '../model/ending/end-sessions'
import { changeModel, useWindow } from '../model/model'
import { readStorage, writeStorage } from '../ui/local-storage'
import { clearPicks, closeSearch } from './sidebar-state'

export type SidebarView = 'folders' | 'list' | 'tree'

/** Narrows the list of all sessions to those for one purpose, about one thing, or both. */
export interface LabelFilter {
  role: SessionRole | null
  tag: string | null
}

export const NO_LABELS: LabelFilter = { role: null, tag: null }

/** How the person likes to see their sessions. It outlives the window. */
interface StoredView {
  mode: 'folders' | 'all'
  /** Of all sessions. */
  layout: 'list' | 'tree'
  /** The sessions in no folder are shown. */
  noFolderExpanded: boolean
  threadsOpen: boolean
  labels: LabelFilter
  /** The sessions whose branches of the tree are folded. */
  foldedBranches: ReadonlySet<string>
}

interface StoredValue<Value> {
  key: string
  read(text: string | null): Value
  write?(value: Value): string
}

const STORED: { [Name in keyof StoredView]: StoredValue<StoredView[Name]> } = {
  mode: { key: 'sidebar-view-mode', read: text => (text === 'all' ? 'all' : 'folders') },
  layout: { key: 'sidebar-all-sessions-layout', read: text => (text === 'tree' ? 'tree' : 'list') },
  noFolderExpanded: { key: 'sidebar-no-folder-expanded', read: text => text !== 'false' },
  threadsOpen: { key: 'sidebar-threads-open', read: text => text === 'true' },
  labels: { key: 'sidebar-session-label-filter', read: readFilter, write: JSON.stringify },
  foldedBranches: {
    key: 'sidebar-session-tree-collapsed',
    read: readCollapsed,
    write: ids => JSON.stringify([...ids]),
  },
}

const NAMES = Object.keys(STORED) as (keyof StoredView)[]

export function readFilter(text: string | null): LabelFilter {
  const { role, tag } = Object(parse(text)) as { role?: unknown; tag?: unknown }
  return {
    role: isSessionWorkRole(role) ? role : null,
    tag: typeof tag === 'string' && tag !== '' ? tag : null,
  }
}

export function readCollapsed(text: string | null): ReadonlySet<string> {
  const ids = parse(text)
  return new Set(Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : [])
}

function parse(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null')
  } catch {
    return null
  }
}

const readView = () =>
  Object.fromEntries(
    NAMES.map(name => [name, STORED[name].read(readStorage(STORED[name].key))]),
  ) as unknown as StoredView

export const useStoredView = create<StoredView>(readView)

export function changeView(change: Partial<StoredView>): void {
  useStoredView.setState(change)
  for (const name of Object.keys(change) as (keyof StoredView)[]) {
    const { key, write = String } = STORED[name] as StoredValue<unknown>
    writeStorage(key, write(change[name]))
  }
}

/** The view that is shown: without the setting for it, the tree gives way to the list. */
export function useSidebarView(): SidebarView {
  const { mode, layout } = useStoredView()
  const hasTree = useWindow(({ settings }) => settings.showSessionTree ?? true)
  if (mode === 'folders') return 'folders'
  return hasTree ? layout : 'list'
}

/** Ends a session that the sidebar lists. The window then goes to what the list shows next to it. */
export function endFromList(workspaceId: string, sessionId: string): void {
  const landing = useStoredView.getState().mode === 'all' ? 'recent' : 'neighbor'
  void handleRemoveSession(workspaceId, sessionId, false, landing)
}

export function chooseView(view: SidebarView): void {
  changeView(view === 'folders' ? { mode: view } : { mode: 'all', layout: view, threadsOpen: false })
  // Only the lists of all sessions show what is picked.
  if (view === 'folders') clearPicks()
}

/** For the rest of the window: opens the sidebar where it has to be. */
export function requestSidebarView(view: SidebarView): void {
  closeSearch()
  chooseView(view)
  changeModel({ isSidebarOpen: true })
}
