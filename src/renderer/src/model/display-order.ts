import { nestedWorktreeIds } from '../../../shared/organisation/sidebar-order'
import { inGivenOrder } from '../../../shared/records/order'
import type { Workspace } from '../../../shared/records/workspaces'
import type { WindowModel } from './model'

type Ordered = Pick<WindowModel, 'workspaces' | 'workspaceOrder' | 'sessionOrders'>

/**
 * The one order in which the window lists workspaces and their sessions. What has no place in the person's order
 * yet comes after what has one.
 */
export function orderForDisplay({ workspaces, workspaceOrder, sessionOrders }: Ordered): Workspace[] {
  const nested = nestedWorktreeIds(workspaces)
  const isRegular = ({ id, isHome, isPlayground }: Workspace) => !isHome && !isPlayground && !nested.has(id)
  return [
    ...workspaces.filter(workspace => workspace.isHome),
    ...inGivenOrder(workspaces.filter(isRegular), workspaceOrder),
    ...workspaces.filter(workspace => nested.has(workspace.id)),
    ...workspaces.filter(workspace => workspace.isPlayground),
  ].map(workspace => {
    const order = sessionOrders[workspace.id]
    return order ? { ...workspace, sessions: inGivenOrder(workspace.sessions, order) } : workspace
  })
}

let last: { model: Ordered; order: Workspace[] } | null = null

/** The same list as long as nothing that decides the order changes. */
export function sortedWorkspaces(model: Ordered): Workspace[] {
  const isSame =
    last?.model.workspaces === model.workspaces &&
    last.model.workspaceOrder === model.workspaceOrder &&
    last.model.sessionOrders === model.sessionOrders
  if (!last || !isSame) last = { model, order: orderForDisplay(model) }
  return last.order
}
