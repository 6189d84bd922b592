import { setTimeout } from 'node:timers/promises'
import type { ScrollbackStore } from './scrollback-store'

const HISTORY_SAVE_ON_QUIT_TIMEOUT_MS = 2_000

/** Saves the terminals' history before they are killed; the quit doesn't wait for it longer than this. */
export async function saveHistoryBeforeQuit(store: Pick<ScrollbackStore, 'saveDirty'>): Promise<void> {
  await Promise.race([
    store.saveDirty(),
    setTimeout(HISTORY_SAVE_ON_QUIT_TIMEOUT_MS, undefined, { ref: false }),
  ])
}
