import type { AppSettings } from '../../shared/records/settings'
import { AgentStatusResolver } from '../status/agent-status-resolver'
import { SessionScreenStatusPoller } from '../status/session-screen-status-poller'
import { StatusPollerReasons } from '../status/status-poller-reasons'
import type { Services } from './services'

export interface Status {
  resolver: AgentStatusResolver
  poller: SessionScreenStatusPoller
  applySessionStatusSetting(settings: AppSettings): void
  /** The main window shows no page any more. */
  clearPageTabs(): void
}

/** What the agents are doing, as hooks, screens and the windows tell. */
export function composeStatus(services: Services): Status {
  const { messages } = services
  const resolver = new AgentStatusResolver()
  const poller = new SessionScreenStatusPoller()
  const reasons = new StatusPollerReasons()
  const applyReasons = () => {
    poller.setSidebarShown(reasons.sidebarShown)
    if (reasons.running) poller.start()
    else poller.stop()
  }

  messages.handle('getAgentStatusSnapshot', () => resolver.snapshot())
  messages.handle('getSessionScreenStatuses', () => poller.snapshot())
  messages.listen('setAppPageTabOpen', (caller, tab, open) => {
    if (services.windows.application.isMainPage(caller) && reasons.setTab(tab, open === true)) applyReasons()
  })

  return {
    resolver,
    poller,
    applySessionStatusSetting: ({ showSessionStatus }) => {
      reasons.setSidebar(showSessionStatus === true)
      applyReasons()
    },
    clearPageTabs: () => {
      if (reasons.clearTabs()) applyReasons()
    },
  }
}
