import { findSession } from '../../../../shared/records/lists'
import { readModel } from '../../model/model'
import { viewedSessionId } from '../../model/on-screen'
import { chooseSession } from '../../model/select-session'
import { holdOrderFor } from './recent-order'

const LIST = '[data-all-sessions]'
const ROWS = '[data-session-item], [data-thread-nav]'

const idOf = ({ dataset }: HTMLElement) => (dataset['sessionItem'] ?? dataset['threadNav'])!

/** The next id in that direction, around both ends. */
export function stepInOrder(
  order: readonly string[],
  currentId: string | null,
  direction: 1 | -1,
): string | null {
  const index = currentId === null ? -1 : order.indexOf(currentId)
  if (index < 0) return order.at(direction === 1 ? 0 : -1) ?? null
  return order.at((index + direction) % order.length)!
}

/**
 * Goes to the next row of the list of all sessions, as it stands there: what is folded away is passed over. Answers false
 * when the sidebar shows no such list.
 */
export function stepThroughAllSessions(direction: 1 | -1): boolean {
  const rows = [...document.querySelectorAll<HTMLElement>(`${LIST} :is(${ROWS})`)]
  const order = [...new Set(rows.map(idOf))]
  const viewedId = viewedSessionId(readModel())
  const isListed = viewedId !== null && order.includes(viewedId)
  const thread = rows.find(row => row.ariaCurrent === 'true' && row.dataset['threadNav'])
  const target = stepInOrder(order, !isListed && thread ? idOf(thread) : viewedId, direction)
  if (target === null) return false

  const row = rows.find(row => idOf(row) === target)!
  const entry = findSession(readModel().workspaces, target)
  if (row.dataset['threadNav']) {
    row.click()
    row.scrollIntoView({ block: 'nearest' })
  } else if (entry) {
    holdOrderFor(target)
    chooseSession(entry.workspace.id, entry.session.id)
  }
  return true
}
