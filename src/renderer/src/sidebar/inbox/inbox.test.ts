/*
 * Checks the path from a mixed inbox list, through the filter for one session, to the words in the
 * dot's tooltip.
 */
import { expect, test } from 'vitest'
import type { InboxRequest } from '../../../../shared/organisation/inbox'
import { unreadFor } from '../../model/pushed/inbox'
import { inboxDotTitle } from './inbox-dot'

test('a session’s dot counts its unread requests and quotes the newest', () => {
  // Leaving out readAt makes a request unread. The cast allows for the fields that these checks
  // don't need.
  const request = (sessionId: string, text: string, readAt?: number) =>
    ({ sessionId, text, readAt }) as InboxRequest
  const list = [request('a', 'newest'), request('b', 'other'), request('a', 'read', 1), request('a', 'older')]
  expect(inboxDotTitle(unreadFor(list, 'a'))).toBe('2 requests waiting — latest: newest')
  expect(inboxDotTitle(unreadFor(list, 'b'))).toBe('Waiting for you: other')
  expect(unreadFor(list, 'c')).toEqual([])
})
