/*
 * Gives pages all drafts at once and takes single ones from them, checking shape and length before
 * anything is kept. The id of the writing page goes along, so that listeners can tell who wrote.
 */
import type { WindowRequests } from '../../bridge/types'
import { isRecord } from '../disk/json-record'
import type { Drafts } from './drafts'

const MAX_PLACE_LENGTH = 300
/** Ten times the longest message. */
const MAX_LENGTH = 1_000_000

export function registerDraftRequests(requests: WindowRequests, drafts: Drafts): void {
  requests.handle('getDrafts', () => drafts.all())
  requests.listen('writeDraft', ({ pageId }, place: unknown, draft: unknown) => {
    // The time is put into the file as it is: NaN or Infinity there would make the whole file
    // invalid JSON.
    if (typeof place !== 'string' || !isRecord(draft) || !Number.isFinite(draft['at'])) return
    // A missing value counts as null, which removes the draft. It also makes sure that stringify
    // below gives a text with a length.
    const { value = null, at } = draft
    if (place.length > MAX_PLACE_LENGTH || JSON.stringify(value).length > MAX_LENGTH) {
      throw new RangeError(`Too long to be kept: ${place.slice(0, MAX_PLACE_LENGTH)}`)
    }
    drafts.write(place, value, at as number, pageId)
  })
}
