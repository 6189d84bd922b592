import { readStorage, writeStorage } from '../../ui/local-storage'
import type { DraftKeeper } from './drafts'

const KEY_START = 'draft:'

/** For pages without a window around them: their own storage has the drafts, for all pages of the same origin. */
export const pageDraftKeeper: DraftKeeper = {
  read(place) {
    return JSON.parse(readStorage(KEY_START + place) ?? 'null')
  },
  write(place, message) {
    writeStorage(KEY_START + place, message && JSON.stringify(message))
  },
  onWritten(listener) {
    window.addEventListener('storage', ({ key }) => {
      if (key?.startsWith(KEY_START)) listener(key.slice(KEY_START.length))
    })
  },
}
