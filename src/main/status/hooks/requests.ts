/*
 * Answers two window requests through the installer: one checks the hooks as they stand, the other
 * saves a new choice and then brings the agents' settings in line with it.
 */
import type { WindowRequests } from '../../../bridge/types'
import type { HookInstallState } from '../../../shared/agent-hooks'
import type { Result } from '../../../shared/records/results'
import type { HookIntegrationSettings } from '../../../shared/records/settings'
import { type RecordStore, storedSettings } from '../../records/store'
import type { HookInstaller } from './hook-installer'

/** Lets people enter Orvane in their agents' settings, and take it out again. */
export function registerHookRequests(
  requests: WindowRequests,
  installer: HookInstaller,
  store: RecordStore,
): void {
  const change = (settings: HookIntegrationSettings): Result<HookInstallState> => {
    try {
      // Replaces agentHooks as a whole and keeps the other settings. The choice is already stored
      // when a later step throws.
      store.set('settings', { ...storedSettings(store), agentHooks: settings })
      // Takes out what is off now.
      const removed = installer.uninstall()
      return { success: true, data: settings.enabled ? installer.install(settings) : removed }
    } catch (error) {
      // What is thrown above reaches the window as a failed result, not as a rejected request.
      return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
    }
  }
  requests.handle('getHookState', () => installer.verify())
  requests.handle('setHookIntegration', (_, settings) => change(settings))
}
