import { create } from 'zustand'
import { chatPlace, type Draft, isNewer, timeAfter } from '../../../shared/drafts'

/**
 * What is being written anywhere in the windows, by its place. Each change goes to the main process at once, which keeps
 * it: neither a page that reloads nor a browser that ends takes it along.
 */
const useDrafts = create<Readonly<Record<string, Draft>>>(() => ({}))

/** To be awaited before anything is shown that is written in. */
export async function followDrafts(): Promise<void> {
  window.api.onDraft(take)
  try {
    for (const [place, draft] of Object.entries(await window.api.getDrafts())) take(place, draft)
  } catch (error) {
    console.error('[drafts] What was written before could not be read:', error)
  }
  takeOldDrafts()
}

/** The page has what it wrote itself before the main process does, and keeps the newer one. */
function take(place: string, draft: Draft): void {
  if (isNewer(draft, useDrafts.getState()[place])) useDrafts.setState({ [place]: draft })
}

export const readDraft = (place: string): unknown => useDrafts.getState()[place]?.value ?? null

/** Null when it was sent, saved or cancelled. */
export function writeDraft(place: string, value: unknown): void {
  const before = useDrafts.getState()[place]
  if (value === null && !before) return
  const draft = { value, at: timeAfter(before) }
  useDrafts.setState({ [place]: draft })
  window.api.writeDraft(place, draft)
}

const OLD_KEY_START = 'chat-draft:'

/** Earlier versions kept what was written in chats in the page's own storage. */
function takeOldDrafts(): void {
  for (const key of Object.keys(localStorage)) {
    if (!key.startsWith(OLD_KEY_START)) continue
    const place = chatPlace(key.slice(OLD_KEY_START.length))
    if (readDraft(place) === null) writeDraft(place, { text: localStorage.getItem(key) })
    localStorage.removeItem(key)
  }
}
