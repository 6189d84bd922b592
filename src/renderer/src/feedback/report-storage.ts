import { createWebStorage, type KitStorage } from '../../../../tellwick/storage'

/**
 * A page's storage holds five million characters, and drafts of messages are in there, too. Pictures are at most so long,
 * and what waits to be sent.
 */
export const SCREENSHOT_LIMIT = 1_500_000
const MAX_VALUE_LENGTH = 3_000_000

export function createReportStorage(): KitStorage {
  const storage = createWebStorage()
  return {
    ...storage,
    async set(key, value) {
      if (value.length > MAX_VALUE_LENGTH) throw new Error('That is more than the kit may keep')
      await storage.set(key, value)
    },
  }
}
