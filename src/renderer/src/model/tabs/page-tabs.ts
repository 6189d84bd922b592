import type { PageTabSlot, SlottedPage } from '../../../../shared/organisation/tab-row'
import { changeModel, follow, readModel } from '../model'
import { onScreenSessionKey, viewedSessionId } from '../on-screen'
import { returnFocusToSession, takeKeyboard } from '../session-view/input-focus'

/** A page that covers the sessions while it is in front. */
export interface PageTabRecord {
  /** An id of the application's own pages, or the plugin whose page it is. */
  pluginId: string
  title: string
  slot?: PageTabSlot
}

/** Opens a page, or brings it to the front where its tab stands. */
export function openPageTab(pluginId: string, title: string): void {
  changeModel(({ pageTabs }) => ({
    pageTabs: pageTabs.some(tab => tab.pluginId === pluginId) ? pageTabs : [...pageTabs, { pluginId, title }],
    activePageId: pluginId,
  }))
}

export function closePageTab(pluginId: string): void {
  changeModel(({ pageTabs, activePageId }) => ({
    pageTabs: pageTabs.filter(tab => tab.pluginId !== pluginId),
    activePageId: activePageId === pluginId ? null : activePageId,
  }))
}

/** Shows the sessions again. The page's tab stays. */
export function hidePageTab(): void {
  if (readModel().activePageId !== null) changeModel({ activePageId: null })
}

/** Says which session a page shows beside itself, or that it shows none. */
export function setPagePeek(pluginId: string, sessionId: string | null): void {
  changeModel(({ pagePeeks }) => ({ pagePeeks: { ...pagePeeks, [pluginId]: sessionId ?? undefined } }))
}

/** For buttons that open a page and go back from it. */
export function togglePageTab(pluginId: string, title: string): void {
  if (readModel().activePageId === pluginId) hidePageTab()
  else openPageTab(pluginId, title)
}

/** Gives page tabs their places in the row. */
export function arrangePageTabs(pages: readonly SlottedPage[]): void {
  changeModel(({ pageTabs }) => {
    const placed = pages.flatMap(({ id, slot }) => {
      const tab = pageTabs.find(tab => tab.pluginId === id)
      return tab ? [{ pluginId: id, title: tab.title, ...(slot && { slot }) }] : []
    })
    const others = pageTabs.filter(tab => pages.every(({ id }) => id !== tab.pluginId))
    return { pageTabs: [...placed, ...others] }
  })
}

let isKept = false

/** A page that is in front stays there though the sessions behind it change. */
export function keepPageDuring(change: () => void): void {
  isKept = true
  try {
    change()
  } finally {
    isKept = false
  }
}

/** Sends the page back when other sessions come on screen, and the keyboard back into the session with it. */
export function followPageTabs(): void {
  follow(onScreenSessionKey, () => {
    if (!isKept) hidePageTab()
  })
  follow(
    ({ activePageId }) => activePageId,
    id => {
      if (id !== null) return
      returnFocusToSession()
      // Behind the page, another session may have come on screen, which nobody typed into yet.
      const viewedId = viewedSessionId(readModel())
      if (viewedId !== null) takeKeyboard(viewedId)
    },
  )
}
