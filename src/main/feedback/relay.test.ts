/*
 * Checks where the feedback relay sends requests, which headers go along, and what a page gets
 * when there is no answer. Where sending is tested, the global fetch is replaced, so nothing
 * leaves the machine, and the stub is taken away after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { FEEDBACK_RELAY_ORIGIN, type FeedbackBuild } from '../../shared/feedback/relay'
import { FeedbackRelay } from './relay'

const PLACE = 'https://one.maker.test/functions/v1/qz-tavrel-ingest'
const BUILD: FeedbackBuild = {
  endpoint: `${PLACE}/project`,
  token: 'secret',
  hostSuffix: '.maker.test',
  passwordSalt: '',
  passwordHash: '',
}

afterEach(() => vi.unstubAllGlobals())

// The dots are resolved before the path is compared: /../../else ends at /functions/else, outside
// the prefix. The host with evil.test contains the suffix but does not end in it.
test.each([
  [`${PLACE}/project`, true],
  [`${PLACE}/other/hints`, true],
  [PLACE.replace('https', 'http'), false],
  [`${PLACE}/../../else`, false],
  ['https://maker.test.evil.test/functions/v1/qz-tavrel-ingest/x', false],
  [`${PLACE}/x`.replace('one', 'me:pw@one'), false],
  ['nonsense', false],
])('may send to %s: %s', (address, isAllowed) => {
  expect(new FeedbackRelay(BUILD).isAllowedUrl(address)).toBe(isAllowed)
  // Without a token, a suffix or a build, even the addresses that pass above are refused.
  expect(new FeedbackRelay({ ...BUILD, token: '' }).isAllowedUrl(address)).toBe(false)
  expect(new FeedbackRelay({ ...BUILD, hostSuffix: '' }).isAllowedUrl(address)).toBe(false)
  expect(new FeedbackRelay(undefined).isAllowedUrl(address)).toBe(false)
})

test('shows the token to its own project only, and says nothing that the page says of itself', async () => {
  // A 503 is still an answer: its status and headers have to reach the page, which may need
  // Retry-After.
  const fetched = vi.fn(async () => new Response('{}', { status: 503, headers: { 'Retry-After': '7' } }))
  vi.stubGlobal('fetch', fetched)
  const relay = new FeedbackRelay(BUILD)
  // The mixed case shows that names are dropped however they are written. Of these four only the
  // Idempotency-Key gets through.
  const headers = { Cookie: 'c', HOST: 'h', authorization: 'mine', 'Idempotency-Key': 'key' }
  const answer = await relay.send({ url: BUILD.endpoint, method: 'post', headers, body: 'x' })
  expect(answer).toMatchObject({ status: 503, headers: { 'retry-after': '7' }, body: '{}' })
  expect(fetched).toHaveBeenCalledWith(
    BUILD.endpoint,
    expect.objectContaining({
      method: 'POST',
      body: 'x',
      redirect: 'error',
      headers: { 'Idempotency-Key': 'key', Origin: FEEDBACK_RELAY_ORIGIN, Authorization: 'Bearer secret' },
    }),
  )
  // This address ends in project2/hints. It begins with the text of the endpoint but belongs to
  // another project, so it gets no token. The body is left out because fetch throws on a GET that
  // has one.
  await relay.send({ url: `${BUILD.endpoint}2/hints`, method: 'GET', body: 'x' })
  const [, sent] = fetched.mock.lastCall as unknown as [string, RequestInit]
  expect(sent.headers).toEqual({ Origin: FEEDBACK_RELAY_ORIGIN })
  expect(sent).not.toHaveProperty('body')
})

test('says in a word why there is no answer', async () => {
  // The page gets the name of the error, not its message.
  vi.stubGlobal('fetch', () => Promise.reject(new DOMException('long story', 'TimeoutError')))
  const relay = new FeedbackRelay(BUILD)
  const ask = (url: string, method: string) => relay.send({ url, method })
  expect(await ask(BUILD.endpoint, 'GET')).toEqual({
    status: 0,
    headers: {},
    body: '',
    error: 'TimeoutError',
  })
  // Both are refused before anything is sent; otherwise the stub would make the error TimeoutError
  // here, too.
  expect(await ask(BUILD.endpoint, 'PUT')).toMatchObject({ error: 'method not allowed' })
  expect(await ask('https://elsewhere.test/', 'GET')).toMatchObject({ error: 'url not allowed' })
})
