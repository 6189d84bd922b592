import type { WindowRequests } from '../../bridge/types'
import { type RecordStore, storedSettings } from '../records/store'
import type { UsageTracker } from './usage-tracker'

/** What the pages ask of the agents' limits. */
export function registerUsageRequests(
  requests: WindowRequests,
  tracker: UsageTracker,
  store: RecordStore,
): void {
  requests.handle('getUsageSnapshot', () => tracker.getSnapshot())
  requests.handle('setUsageAlerts', (_, usageAlerts) => {
    store.set('settings', { ...storedSettings(store), usageAlerts })
    return true
  })
}
