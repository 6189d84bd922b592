import type { WindowRequests } from '../../bridge/types'
import { hasScreenReader } from './screen-reader'
import type { Updates } from './updates'
import type { ApplicationWindows } from './windows'

interface ApplicationRequestDependencies {
  version: string
  isMac: boolean
  windows: ApplicationWindows
  updates: Updates
}

/** What the pages ask of the application, its windows and its updates. */
export function registerApplicationRequests(
  requests: WindowRequests,
  { version, isMac, windows, updates }: ApplicationRequestDependencies,
): void {
  requests.handle('getAppVersion', () => version)
  requests.handle('hasScreenReader', () => hasScreenReader(isMac))
  // Would move a window's own buttons out of the way. Here they stand in a frame that belongs to the browser or the desktop.
  requests.listen('setHeaderCompact', () => {})
  requests.handle('openFullscreenTerminal', async (_, sessionIds, keyboardIn) => {
    if (sessionIds.length === 0) return false
    await windows.createFullscreenTerminalWindow(sessionIds, keyboardIn)
    return true
  })
  requests.handle('syncGridSessions', (_, sessionIds) => windows.syncGridSessions(sessionIds))

  requests.handle('checkForUpdate', () => updates.check())
  requests.handle('downloadUpdate', () => updates.download())
  requests.handle('installUpdate', () => updates.install())
}
