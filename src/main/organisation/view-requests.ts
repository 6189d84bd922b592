import type { WindowRequests } from '../../bridge/types'
import type { RecentSessions } from './recent-sessions'
import type { SessionTabs } from './session-tabs'

/** Answers what the windows ask and tell about the sessions that the person looks at. */
export function registerViewRequests(
  requests: WindowRequests,
  recentSessions: RecentSessions,
  sessionTabs: SessionTabs,
  /** Lists a background session like any other, now that the person has seen it. */
  revealSession: (sessionId: string) => void,
): void {
  requests.handle('getRecentSessions', () => recentSessions.list())
  requests.handle('pushRecentSession', (_, id: unknown) => {
    if (typeof id !== 'string' || id === '') return
    recentSessions.push(id)
    revealSession(id)
  })
  requests.handle('getSessionTabs', () => sessionTabs.get())
  requests.handle('setSessionTabs', (_, state) => sessionTabs.set(state))
}
