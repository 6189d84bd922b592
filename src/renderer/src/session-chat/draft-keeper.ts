import type { DraftKeeper } from '../chat/composer/drafts'
import { readDraft, writeDraft } from '../model/drafts'

/** The drafts of this window's chats stand among all others, which the main process keeps. */
export const draftKeeper: DraftKeeper = {
  read: readDraft,
  write: writeDraft,
  onWritten: listener => window.api.onDraft(place => listener(place)),
}
