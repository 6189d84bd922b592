import type { AppSettings } from '../../shared/records/settings'
import { type RecordStore, storedSettings } from './store'

/**
 * Stores the settings whole, except for what only its own operations change: a window's copy of that may be old.
 */
export function saveSettings(store: RecordStore, settings: AppSettings): AppSettings {
  // A window whose settings never loaded must not wipe out the stored ones.
  if (typeof settings !== 'object' || settings === null) throw new TypeError('There are no settings to save')
  const { agentHooks, phone, loopDetection } = storedSettings(store)
  const saved = { ...settings, agentHooks, ...(phone && { phone }), ...(loopDetection && { loopDetection }) }
  store.set('settings', saved)
  return saved
}
