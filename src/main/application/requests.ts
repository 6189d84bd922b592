import type { WindowRequests } from '../../bridge/types'
import type { ApplicationWindows } from './windows'

/** What the pages ask of the application and its windows. */
export function registerApplicationRequests(
  requests: WindowRequests,
  { version, windows }: { version: string; windows: ApplicationWindows },
): void {
  requests.handle('getAppVersion', () => version)
  requests.handle('openFullscreenTerminal', async (_, sessionIds) => {
    if (sessionIds.length === 0) return false
    await windows.createFullscreenTerminalWindow(sessionIds)
    return true
  })
  requests.handle('syncGridSessions', (_, sessionIds) => windows.syncGridSessions(sessionIds))
}
