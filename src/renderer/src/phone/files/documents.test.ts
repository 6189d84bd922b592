/*
 * Checks the helpers around a drawn document: which of its messages are accepted, how frame
 * addresses and comments are put together, how page states are kept, and how a send result turns
 * into an outcome. They run as plain functions without a browser, so a bare object stands for the
 * frame's window and a Map for the storage. Only the outcome cases share fixtures.
 */
import { expect, test } from 'vitest'
import { composeComment, frameAddress, fromDocFrame, pageAddress, parseDocMessage } from './doc-messages'
import { docStoreKey, keepDocStore, readDocStore } from './doc-store'
import { routeRefusal, sendOutcome } from './send-outcome'

// Each row pairs a raw message with the fields that must survive, or null where the whole message
// is dropped. In the first row the wrongly typed extras don't cost the message: seeded 1 becomes
// false and hash 5 becomes an empty string.
test.each([
  [
    { type: 'doc-ready', title: '', path: 'a.html', seeded: 1, hash: 5 },
    { seeded: false, hash: '' },
  ],
  [{ type: 'doc-ready', title: 'x'.repeat(4097), path: '' }, null],
  [{ type: 'doc-comment', text: ' \n', via: 'clipboard' }, null],
  [{ type: 'doc-comment', text: 'Fix it', via: 'paste' }, null],
  [{ type: 'doc-comment', text: 'Fix it', via: 'download' }, { text: 'Fix it' }],
  [{ type: 'doc-link', url: 'javascript:alert(1)' }, null],
  [{ type: 'doc-link', url: 'HTTPS://a.example' }, { url: 'HTTPS://a.example' }],
  [{ type: 'doc-open', path: 'etc' }, null],
  [{ type: 'doc-missing', count: 0 }, null],
  [{ type: 'other' }, null],
  [null, null],
])('a document says %j', (data, kept) => {
  const message = parseDocMessage(data)
  if (kept) expect(message).toMatchObject(kept)
  else expect(message).toBeNull()
})

test('only the document’s own frame is heard', () => {
  const frame = {}
  expect([fromDocFrame(frame, 'null', frame), fromDocFrame(frame, 'https://a', frame)]).toEqual([true, false])
  // A missing source equals a missing frame, so comparing the two is not enough: null against null
  // must still be false.
  expect([fromDocFrame({}, 'null', frame), fromDocFrame(null, 'null', null)]).toEqual([false, false])
})

test('frames begin with what was kept', () => {
  expect(frameAddress('/doc/t/a.html', '', '#b')).toBe('/doc/t/a.html#b')
  // With a kept state the fragment has to carry two things, so the page's own '#b' moves into a
  // hash field, encoded as %23b.
  expect(frameAddress('/doc/t/a.html', '{"a":1}', '#b')).toBe(
    '/doc/t/a.html#seed=%7B%22a%22%3A1%7D&hash=%23b',
  )
  expect(pageAddress('/doc/t/a.html', 'sub dir/b.html')).toBe('/doc/t/sub%20dir/b.html')
})

test('a comment names the document as the Mac does', () => {
  const opened = { url: '/doc/token/a.html', displayRoot: '~/shop/reports' }
  const text = 'See https://mac.example/doc/token/a.html#total and /doc/token/b.png \n'
  expect(composeComment(opened, 'a.html', text, 'https://mac.example')).toBe(
    '[Phone comment] ~/shop/reports/a.html\nSee ~/shop/reports/a.html#total and ~/shop/reports/b.png',
  )
})

test('the states of the last fifty pages are kept, and none that is too large', () => {
  const kept = new Map<string, string>()
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  }
  // This writes 51 pages, 0 to 50, which is one more than is kept, so page 0 falls out and page 1
  // is now the oldest left.
  for (let page = 0; page <= 50; page++) keepDocStore(docStoreKey('f', `${page}`), `${page}`, storage)
  expect([readDocStore('f:0', storage), readDocStore('f:1', storage)]).toEqual(['', '1'])
  // Three bytes each.
  expect(keepDocStore('f:1', '한'.repeat(90_000), storage)).toBe(false)
  // A write that is turned down, here 270,000 bytes, leaves the earlier state in place.
  expect(readDocStore('f:1', storage)).toBe('1')
  // Both spellings of the accented letter have to give one key, or the same path could have two
  // states.
  expect(docStoreKey('f', 'e\u0301')).toBe('f:\u00e9')
})

const TARGET = { id: 's', name: 'Refunds', agent: 'claude' } as const
/**
 * The cast lets a case name its reason as a plain string. A draft is added only when given, so
 * without one the key is absent.
 */
const rejected = (reason: string, draft?: string) =>
  sendOutcome({ status: 'rejected', reason, message: 'Why', ...(draft && { draft }) } as never, TARGET)

test.each([
  ['sent', sendOutcome({ status: 'sent' }, TARGET), { notice: 'Sent to Refunds' }],
  [
    'queued',
    sendOutcome({ status: 'queued' }, TARGET),
    { notice: 'Claude is working — it gets this when the turn ends.' },
  ],
  ['a question', rejected('awaiting_input'), { canSendAgain: true, canChoose: false, opensChat: true }],
  ['text in the way', rejected('input_busy', 'half a'), { kind: 'busy', draft: 'half a' }],
  ['Enter failed', rejected('not_submitted'), { canSendAgain: false, opensChat: true }],
  ['no agent', rejected('exited'), { message: 'Why', canSendAgain: true, canChoose: true }],
  ['anything else', rejected('too_large'), { message: 'Why', canSendAgain: false, canChoose: false }],
  ['no session', routeRefusal('unknown_session', '404'), { canSendAgain: true, canChoose: true }],
])('%s', (_, outcome, expected) => {
  expect(outcome).toMatchObject(expected)
})
