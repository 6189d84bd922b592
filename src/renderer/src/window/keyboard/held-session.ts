/*
 * Works out, from the focused element alone, which shortcuts belong to a tab or a row instead of
 * the window. The dispatcher asks for this table at a key press and looks here before its own
 * actions, so an action left out falls through to the window's.
 */
import { findSession } from '../../../../shared/records/lists'
import { handleClearSession } from '../../model/edits/sessions'
import { endFromTab } from '../../model/ending/end-sessions'
import { readModel } from '../../model/model'
import { showsChat } from '../../model/session-view/input-focus'
import { closePageTab } from '../../model/tabs/page-tabs'
import { actOnTab, type TabAction } from '../../model/tabs/tab-actions'
import type { ShortcutAction } from '../../shortcuts/bindings'
import { editName } from '../../sidebar/sidebar-state'
import { endFromList } from '../../sidebar/sidebar-view'
import { renameTab } from '../tab-row/rename-session'

type Actions = { readonly [Action in ShortcutAction]?: () => void }

/**
 * A session's row and a tab have a menu that names keys. While one of them has the keyboard, these keys do what the menu does,
 * for that session or tab and not for the one on screen.
 */
export function actionsOfHolder(): Actions {
  const holder = document.activeElement
  // In an input, such as one for a name, the keys are not the row's.
  if (!(holder instanceof HTMLElement) || holder.matches('input')) return {}
  const { pageTab } = holder.closest<HTMLElement>('[data-page-tab]')?.dataset ?? {}
  if (pageTab !== undefined) return { closeTab: () => closePageTab(pageTab) }
  const { sessionTab } = holder.closest<HTMLElement>('[data-session-tab]')?.dataset ?? {}
  const { sessionItem, row } = holder.closest<HTMLElement>('[data-session-item]')?.dataset ?? {}
  // A tab's id wins over a row's; with neither, the empty table is returned.
  const entry = findSession(readModel().workspaces, sessionTab ?? sessionItem ?? null)
  if (!entry) return {}
  const { id } = entry.session
  if (sessionTab === undefined) {
    return {
      // A session that shows its chat isn't cleared, yet the key still counts as taken because the
      // entry exists.
      clearSession: () => showsChat(id) || handleClearSession(id),
      renameSession: () => editName(id, row),
      closeSession: () => endFromList(entry.workspace.id, id),
    }
  }
  // Gives back a function, so nothing happens until the key's action is run.
  const act = (action: TabAction) => () => actOnTab(action, id)
  return {
    renameSession: () => renameTab(id),
    toggleTabPin: act('toggleTabPin'),
    closeTab: act('closeTab'),
    closeOtherTabs: act('closeOtherTabs'),
    closeTabsToRight: act('closeTabsToRight'),
    closeAllTabs: act('closeAllTabs'),
    closeSession: () => endFromTab(entry),
  }
}
