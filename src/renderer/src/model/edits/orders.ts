import { findWorkspace } from '../../../../shared/records/lists'
import { arrangedWithin } from '../../../../shared/records/order'
import type { SidebarFolder, TerminalSession, Workspace } from '../../../../shared/records/workspaces'
import { readStoredIds, writeStorage } from '../../ui/local-storage'
import { sortedWorkspaces } from '../display-order'
import { changeModel, readModel } from '../model'

/** The main process answers workspaces by their age, so the window itself remembers how they were arranged. */
const STORAGE_KEY = 'workspace-order'

/** Dragging passes through many orders; the one it ends with is stored. */
const REORDER_DELAY_MS = 300

const timers = new Map<string, ReturnType<typeof setTimeout>>()

function storeSoon(what: string, store: () => Promise<unknown>): void {
  clearTimeout(timers.get(what))
  const send = () => {
    timers.delete(what)
    store().catch(error => console.error(`Failed to store the order of ${what}:`, error))
  }
  timers.set(what, setTimeout(send, REORDER_DELAY_MS))
}

const idsOf = (items: readonly { id: string }[]) => items.map(item => item.id)

export const storedWorkspaceOrder = () => readStoredIds(STORAGE_KEY)

/** Takes the workspaces of one list, which the person arranged; all others stay where they are. */
export function handleReorderWorkspaces(workspaces: readonly Workspace[]): void {
  const ids = arrangedWithin(idsOf(sortedWorkspaces(readModel())), idsOf(workspaces))
  changeModel({ workspaceOrder: ids })
  writeStorage(STORAGE_KEY, JSON.stringify(ids))
  storeSoon('workspaces', () => window.api.reorderWorkspaces(ids))
}

/** Takes the sessions that are listed; those that no list shows stay where they are. */
export function handleReorderSessions(workspaceId: string, sessions: readonly TerminalSession[]): void {
  const all = findWorkspace(sortedWorkspaces(readModel()), workspaceId)?.sessions ?? []
  const ids = arrangedWithin(idsOf(all), idsOf(sessions))
  changeModel(({ sessionOrders }) => ({ sessionOrders: { ...sessionOrders, [workspaceId]: ids } }))
  storeSoon(`sessions in ${workspaceId}`, () => window.api.reorderSessions(workspaceId, ids))
}

export function handleReorderFolders(folders: readonly SidebarFolder[]): void {
  changeModel({ folders })
  storeSoon('folders', () => window.api.reorderFolders(idsOf(folders)))
}
