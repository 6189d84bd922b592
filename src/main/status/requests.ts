/*
 * Connects the pages to the status services. Pages fetch snapshots of the reported statuses and of
 * the screen dots; in return they tell what they observed in a terminal, which sessions they show
 * and which tab is open.
 */
import type { Caller, WindowRequests } from '../../bridge/types'
import type { AgentStatus, AgentStatusSource } from '../../shared/agent-status'
import type { AgentStatusResolver } from './agent-status-resolver'
import type { ReportedStatuses } from './reported-statuses'
import type { SessionScreenStatusPoller } from './session-screen-status-poller'

interface StatusRequestDependencies {
  resolver: AgentStatusResolver
  reported: ReportedStatuses
  poller: SessionScreenStatusPoller
  isMainPage(caller: Caller): boolean
  setPageTabOpen(tab: string, open: boolean): void
  /** The sessions that a window's page shows. */
  setOnScreen(pageId: number, sessionIds: string[]): void
}

/**
 * Lists to check against at run time, since a page's message may hold other values than its type
 * says.
 */
const OBSERVED_STATUSES: readonly AgentStatus[] = ['running', 'ready', 'idle']
/** Only the agents themselves speak for their hooks. */
const OBSERVED_SOURCES: readonly AgentStatusSource[] = ['osc', 'heuristic']

/** What the pages ask and tell about what the agents are doing. */
export function registerStatusRequests(requests: WindowRequests, deps: StatusRequestDependencies): void {
  const { resolver, reported, poller } = deps
  requests.handle('getAgentStatusSnapshot', () => reported.snapshot())
  requests.listen('reportObservedStatus', (_, terminalId, status, source) => {
    // A report with an unlisted status or source, such as 'hook', is dropped without an answer.
    const knownStatus = OBSERVED_STATUSES.find(known => known === status)
    const knownSource = OBSERVED_SOURCES.find(known => known === source)
    if (knownStatus && knownSource) resolver.applyObservedStatus(terminalId, knownStatus, knownSource)
  })

  requests.handle('getSessionScreenStatuses', () => poller.snapshot())
  requests.listen('setOnScreenSessions', (caller, sessionIds) => {
    deps.setOnScreen(caller.pageId, sessionIds)
    // Comes after setOnScreen so that the extra round judges by the new sessions; it does nothing
    // while the poller is stopped.
    poller.nudge()
  })
  requests.listen('setAppPageTabOpen', (caller, tab, open) => {
    // Other pages are ignored, and anything but true counts as closed.
    if (deps.isMainPage(caller)) deps.setPageTabOpen(tab, open === true)
  })
}
