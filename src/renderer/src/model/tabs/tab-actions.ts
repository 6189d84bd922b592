import { tabsToClose } from '../../../../shared/organisation/session-tabs'
import { stepTabRow, tabRow } from '../../../../shared/organisation/tab-row'
import { findSession } from '../../../../shared/records/lists'
import { changeModel, readModel } from '../model'
import { viewedSessionId } from '../on-screen'
import { chooseSession, handleSelect } from '../select-session'
import { focusSessionInput } from '../session-view/input-focus'
import { guardLeave } from '../split/doc-panes'
import { removeFromSplit } from '../split/split'
import { isDocPaneId } from '../split/split-rules'
import { closePageTab, hidePageTab, openPageTab } from './page-tabs'
import {
  canMakePreview,
  closeTab,
  closeTabs,
  hasTabs,
  keepTab,
  makePreview,
  readSessionTabs,
} from './session-tabs'

/** What the tab row does with the sessions behind its tabs. Closing a tab never ends its session. */

export function handleCloseTab(sessionId: string): void {
  const neighbor = closeTab(sessionId)
  const { splitLayout, activeSessionId } = readModel()
  if (splitLayout) removeFromSplit([sessionId])
  else if (activeSessionId === sessionId) showOnly(neighbor)
}

/** Closes several tabs. `focusId` is the session to show when what is on screen goes with them. */
export function handleCloseTabs(closing: readonly string[], focusId: string | null): void {
  const { splitLayout, activeSessionId } = readModel()
  if (!splitLayout) {
    closeTabs(closing)
    if (activeSessionId !== null && closing.includes(activeSessionId)) showOnly(focusId)
    return
  }
  const staying = splitLayout.sessionIds.filter(id => !closing.includes(id))
  if (staying.length > 1 || staying.length === splitLayout.sessionIds.length) {
    closeTabs(closing)
    if (staying.length === splitLayout.sessionIds.length) return
    changeModel({
      splitLayout: { ...splitLayout, sessionIds: staying },
      activeSplitIndex: Math.max(0, focusId === null ? 0 : staying.indexOf(focusId)),
    })
    return
  }
  guardLeave(staying, () => {
    closeTabs(closing)
    changeModel({ splitLayout: null, activeSplitIndex: 0 })
    showOnly(staying.find(id => !isDocPaneId(id)) ?? focusId)
  })
}

/** Null leaves no session on screen. */
function showOnly(sessionId: string | null): void {
  const entry = findSession(readModel().workspaces, sessionId)
  if (entry) handleSelect(entry.workspace, entry.session)
  else changeModel({ activeSessionId: null })
}

/** The time that a page needs to give the keyboard away. */
const KEYBOARD_BACK_MS = 60

/** Goes to the next (1) or previous (-1) tab of the whole row. */
export function handleStepTab(direction: 1 | -1): void {
  const model = readModel()
  const ids = hasTabs(model) ? readSessionTabs().ids.filter(id => findSession(model.workspaces, id)) : []
  const row = tabRow(
    ids,
    model.pageTabs.map(({ pluginId, slot }) => ({ id: pluginId, slot })),
  )
  const viewedId = viewedSessionId(model)
  const target = stepTabRow(row, model.activePageId ?? viewedId, direction)
  if (target?.kind === 'page') {
    openPageTab(target.id, model.pageTabs.find(({ pluginId }) => pluginId === target.id)!.title)
  } else if (target && target.id !== viewedId) {
    const entry = findSession(model.workspaces, target.id)
    if (entry) chooseSession(entry.workspace.id, target.id)
  } else if (target) {
    hidePageTab()
    setTimeout(() => focusSessionInput(target.id), KEYBOARD_BACK_MS)
  }
}

export type TabAction = 'toggleTabPin' | 'closeTab' | 'closeOtherTabs' | 'closeTabsToRight' | 'closeAllTabs'

/** The keys act on the tab of what is on screen. A page in front takes them from the session behind it. */
export function handleTabShortcut(action: TabAction): void {
  const model = readModel()
  const viewedId = viewedSessionId(model)
  if (model.activePageId === null) {
    if (hasTabs(model) && viewedId !== null) actOnTab(action, viewedId)
  } else if (action === 'closeTab') closePageTab(model.activePageId)
}

/** What the menu of a session's tab does, and its keys. */
export function actOnTab(action: TabAction, id: string): void {
  const { ids, previewIds } = readSessionTabs()
  if (!ids.includes(id)) return
  const actions: Readonly<Record<TabAction, () => void>> = {
    toggleTabPin: () => {
      if (previewIds.includes(id)) keepTab(id)
      else if (canMakePreview(id)) makePreview(id)
    },
    closeTab: () => handleCloseTab(id),
    closeOtherTabs: () => handleCloseTabs(tabsToClose(ids, id, 'others'), id),
    closeTabsToRight: () => handleCloseTabs(tabsToClose(ids, id, 'right'), id),
    closeAllTabs: () => handleCloseTabs(ids, null),
  }
  actions[action]()
}
