/*
 * Checks how stored text turns into this phone's settings. Each case names only what should differ
 * from a phone that chose nothing, so an empty object means that the stored text had no effect.
 */
import { expect, test } from 'vitest'
import { parseSettings } from './phone-chat-settings'

const FRESH = { returnSends: false, quickReplies: null, pinLastMessage: null, alerts: true }

test.each([
  ['nothing stored', null, {}],
  ['no JSON', '{', {}],
  ['null', 'null', {}],
  ['an older record that chose nothing', { quickReplies: false }, {}],
  ['an older choice', { quickReplies: true }, { quickReplies: true }],
  ['a choice', { quickRepliesChoice: false, quickReplies: true }, { quickReplies: false }],
  ['other values', { returnSends: 1, pinLastMessage: 'yes', alerts: null }, {}],
  [
    'all chosen',
    { returnSends: true, pinLastMessage: false, alerts: false },
    { returnSends: true, pinLastMessage: false, alerts: false },
  ],
])('%s', (_, stored, expected) => {
  // Records are stored as JSON, while null and plain strings go in as they are, to stand for
  // missing or broken storage.
  const text = typeof stored === 'object' && stored !== null ? JSON.stringify(stored) : stored
  expect(parseSettings(text)).toEqual({ ...FRESH, ...expected })
})
