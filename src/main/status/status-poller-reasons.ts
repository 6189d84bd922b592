import { APP_PAGE_TABS_WITH_STATUS } from '../../shared/organisation/page-tab-ids'

/**
 * Why the sessions' screens are read: the sidebar shows their status, a page does, or phones hear of it. Setters answer whether they
 * changed anything.
 */
export class StatusPollerReasons {
  sidebarShown = false
  /** Phones can reach this computer. */
  phoneIsOn = false
  private readonly tabs = new Set<string>()

  get running(): boolean {
    return this.sidebarShown || this.phoneIsOn || this.tabs.size > 0
  }

  setSidebar(shown: boolean): boolean {
    const changed = this.sidebarShown !== shown
    this.sidebarShown = shown
    return changed
  }

  setTab(tab: string, open: boolean): boolean {
    if (!APP_PAGE_TABS_WITH_STATUS.some(name => name === tab) || this.tabs.has(tab) === open) return false
    if (open) this.tabs.add(tab)
    else this.tabs.delete(tab)
    return true
  }

  clearTabs(): boolean {
    const changed = this.tabs.size > 0
    this.tabs.clear()
    return changed
  }
}
