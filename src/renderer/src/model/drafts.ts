import { chatPlace } from '../../../shared/drafts'
import { draftAt, hearDraft, keepDraftsWith, writeDraft } from '../ui/drafts'

/**
 * Hands what is written in this window to the main process, which keeps it. To be awaited before anything is shown that is
 * written in.
 */
export async function followDrafts(): Promise<void> {
  keepDraftsWith((place, draft) => window.api.writeDraft(place, draft))
  window.api.onDraft(hearDraft)
  try {
    for (const [place, draft] of Object.entries(await window.api.getDrafts())) hearDraft(place, draft)
  } catch (error) {
    console.error('[drafts] What was written before could not be read:', error)
  }
  takeOldDrafts()
}

const OLD_KEY_START = 'chat-draft:'

/** Earlier versions kept what was written in chats in the page's own storage. */
function takeOldDrafts(): void {
  for (const key of Object.keys(localStorage)) {
    if (!key.startsWith(OLD_KEY_START)) continue
    const place = chatPlace(key.slice(OLD_KEY_START.length))
    if (draftAt(place) === null) writeDraft(place, { text: localStorage.getItem(key) })
    localStorage.removeItem(key)
  }
}
