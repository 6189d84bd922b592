/*
 * Turns the stored chat preferences into the part of the `me` answer that the page needs. A value
 * that equals the default is left out rather than sent, so a missing field means the default.
 */
import {
  type ChatPreferences,
  DEFAULT_QUICK_REPLIES,
  quickReplyColorOf,
} from '../../../shared/conversation/preferences'
import type { PhoneMeResponse } from '../../../shared/phone/api'

export type PagePreferences = Pick<
  Extract<PhoneMeResponse, { access: 'full' }>,
  | 'quickReplies'
  | 'quickReplyColors'
  | 'quickRepliesSet'
  | 'pinLastMessage'
  | 'foldWork'
  | 'otherSessionMessages'
>

/** What the person chose about chats, as far as it isn't the default. Replies are for who may send them. */
export function pagePreferences(chosen: ChatPreferences, isDriving: boolean): PagePreferences {
  const { quickReplies: own, quickReplyColors, pinLastMessage, foldWork, otherSessionMessages } = chosen
  // Only a missing list falls back to the defaults: an empty one stays empty, and a list of blanks
  // becomes empty. In both cases `quickReplies` is sent as `[]`, without `quickRepliesSet`.
  const replies = (own ?? DEFAULT_QUICK_REPLIES).filter(reply => reply.trim() !== '')
  const colors = replies.flatMap(reply => {
    const color = quickReplyColorOf(quickReplyColors, reply)
    return color ? [[reply, color]] : []
  })
  return {
    ...(isDriving && { quickReplies: replies }),
    ...(isDriving && colors.length > 0 && { quickReplyColors: Object.fromEntries(colors) }),
    ...(isDriving && own && replies.length > 0 && { quickRepliesSet: true }),
    ...(pinLastMessage === true && { pinLastMessage }),
    ...(foldWork === false && { foldWork }),
    ...(otherSessionMessages === 'hide' && { otherSessionMessages }),
  }
}
