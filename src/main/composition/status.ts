import type { AppSettings } from '../../shared/records/settings'
import { AgentStatusResolver } from '../status/agent-status-resolver'
import { registerStatusRequests, type StatusRequestDependencies } from '../status/requests'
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
export function composeStatus({
  messages,
  isMainPage,
}: Pick<Services, 'messages'> & Pick<StatusRequestDependencies, 'isMainPage'>): Status {
  const resolver = new AgentStatusResolver()
  const poller = new SessionScreenStatusPoller()
  const reasons = new StatusPollerReasons()
  const applyReasons = () => {
    poller.setSidebarShown(reasons.sidebarShown)
    if (reasons.running) poller.start()
    else poller.stop()
  }

  registerStatusRequests(messages, {
    resolver,
    poller,
    isMainPage,
    setPageTabOpen: (tab, open) => {
      if (reasons.setTab(tab, open)) applyReasons()
    },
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
