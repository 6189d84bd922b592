import { MAP_TAB_ID } from '../../../../shared/organisation/page-tab-ids'
import { changeModel, type MapScope, readModel, type WindowModel } from '../model'
import { viewedSessionId } from '../on-screen'
import { hidePageTab, openPageTab } from './page-tabs'

export const setMapScope = (mapScope: MapScope) => changeModel({ mapScope })

/** Opens one of the application's pages from a menu or by its keys. The map then shows every session. */
export function openAppPage(id: string, title: string): void {
  if (id === MAP_TAB_ID) setMapScope({ ...readModel().mapScope, around: null })
  openPageTab(id, title)
}

/** Lists what is related to a session. */
function openMapAround(sessionId: string): void {
  setMapScope({ around: sessionId, view: 'list' })
  openPageTab(MAP_TAB_ID, 'Map')
}

/** Whether the map is in front, with the viewed session in its middle. */
export function mapAroundInFront(model: WindowModel): boolean {
  const sessionId = viewedSessionId(model)
  return sessionId !== null && model.activePageId === MAP_TAB_ID && model.mapScope.around === sessionId
}

/** Opens the map around the viewed session, or goes back from there to the session. */
export function toggleMapAround(): void {
  const model = readModel()
  const sessionId = viewedSessionId(model)
  if (mapAroundInFront(model)) hidePageTab()
  else if (sessionId !== null) openMapAround(sessionId)
}
