/*
 * Checks how `read` and `askFor` turn a response into a result, a PhoneApiError or NoAnswer, with
 * `fetch` replaced wherever a request is made. `outcome` turns failures into plain values, so that
 * one table can hold them beside successes.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { PHONE_CLOCK_HEADER } from '../../../../shared/phone/api'
import { askFor, chatPath, NoAnswer, PhoneApiError, read } from './client'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * Each answer bears the clock header, even the login page: what makes that one NoAnswer is its
 * body, which is no JSON.
 */
const answer = (status: number, body: string) =>
  vi.stubGlobal(
    'fetch',
    async () => new Response(body, { status, headers: { [PHONE_CLOCK_HEADER]: '7000' } }),
  )
const outcome = (request: Promise<unknown>) =>
  request.catch(error =>
    error instanceof PhoneApiError ? [error.status, error.code, error.message] : error.constructor,
  )

const LOGIN_PAGE = '<html>Welcome to our hotel</html>'
const REVOKED = '{"status":"rejected","error":"revoked","message":"Disconnected."}'

// A message without an `error` gets the code "error"; an `error` without a message gets one made
// of status and code, "404 unknown_session".
test.each([
  ['a good answer', 200, '{"sessions":[]}', { sessions: [], answeredAt: 7000 }],
  ['one without the fields', 200, '{"status":"rejected","message":"No."}', [200, 'error', 'No.']],
  ['a disconnected phone', 401, REVOKED, [401, 'revoked', 'Disconnected.']],
  [
    'a refusal without words',
    404,
    '{"error":"unknown_session"}',
    [404, 'unknown_session', '404 unknown_session'],
  ],
  ['somebody else’s page', 200, LOGIN_PAGE, NoAnswer],
  ['a proxy without the Mac', 502, LOGIN_PAGE, NoAnswer],
])('%s', async (_, status, body, expected) => {
  answer(status, body)
  expect(await outcome(read<{ sessions: [] }>('/', ['sessions']))).toEqual(expected)
})

// Here a string in the body's `status` decides, not the HTTP status: the 400 is returned as a
// result, the 403 without that field is thrown.
test.each([
  [
    'a refusal is what became of it',
    400,
    '{"status":"rejected","reason":"wrong_code"}',
    { status: 'rejected', reason: 'wrong_code' },
  ],
  [
    'a failure stays one',
    403,
    '{"error":"view_only","message":"Only looks."}',
    [403, 'view_only', 'Only looks.'],
  ],
  ['somebody else’s page', 200, LOGIN_PAGE, NoAnswer],
])('%s', async (_, status, body, expected) => {
  answer(status, body)
  expect(await outcome(askFor('/'))).toEqual(expected)
})

test('an id stays one part of a path', () => {
  expect(chatPath('a/b', 'send')).toBe('/api/phone/chat/a%2Fb/send')
})

test('nobody waits for ever on a line that died', async () => {
  const limit = new AbortController()
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit.signal)
  vi.stubGlobal('fetch', (_: string, { signal }: RequestInit) => {
    return new Promise((_, reject) => signal!.addEventListener('abort', () => reject(signal!.reason)))
  })
  // Runs as far as `fetch` before it returns, so the abort listener is in place when the limit
  // ends.
  const asked = outcome(askFor('/'))
  limit.abort()
  expect(await asked).toBe(NoAnswer)
})
