import type { Caller, WindowRequests } from '../../bridge/types'
import type { AgentStatusResolver } from './agent-status-resolver'
import type { SessionScreenStatusPoller } from './session-screen-status-poller'

export interface StatusRequestDependencies {
  resolver: AgentStatusResolver
  poller: SessionScreenStatusPoller
  isMainPage(caller: Caller): boolean
  setPageTabOpen(tab: string, open: boolean): void
}

/** What the pages ask and tell about what the agents are doing. */
export function registerStatusRequests(requests: WindowRequests, deps: StatusRequestDependencies): void {
  requests.handle('getAgentStatusSnapshot', () => deps.resolver.snapshot())
  requests.handle('getSessionScreenStatuses', () => deps.poller.snapshot())
  requests.listen('setAppPageTabOpen', (caller, tab, open) => {
    if (deps.isMainPage(caller)) deps.setPageTabOpen(tab, open === true)
  })
}
