/*
 * Checks the plugin search piece by piece and as a whole. The address, the parsed answer and the
 * refusal message are each tested with made-up input. The whole search then runs against a small
 * HTTP server on the loopback address, whose port is passed as the base, so no outside service is
 * needed. Failures are expected as returned answers with a message, not as exceptions.
 */
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { browseAddress, parseBrowseAnswer, refusalOf, searchPlugins } from './plugin-search'

// The fourth row has 101 characters and loses its last one, so the cut comes at 100. In the second
// row the capital OR and NOT go, while the small "or" is an ordinary word and stays.
test.each([
  ['  foo \n bar ', 'foo bar'],
  ['--foo OR bar or NOT', 'foo bar or'],
  ['--', ''],
  [`${'x'.repeat(98)} yz`, `${'x'.repeat(98)} y`],
  [{}, ''],
])('typed %j searches for "%s"', (typed, words) => {
  const address = new URL(browseAddress('https://api.example.com//', typed, 'updated'))
  expect(address.origin + address.pathname).toBe('https://api.example.com/search/repositories')
  expect(Object.fromEntries(address.searchParams)).toEqual({
    q: `topic:orvane-plugin ${words}`.trim(),
    sort: 'updated',
    order: 'desc',
    per_page: '30',
  })
})

test('only repositories are kept of an answer, each once', () => {
  // The second entry differs from the first only in case, and the third has one slash too many.
  // The last description is 302 characters once its line break is a space, so 299 of them and the
  // ellipsis remain.
  const items = [
    { full_name: 'A/one', stargazers_count: 12.7, pushed_at: '2026-01-02T03:04:05Z', archived: true },
    { full_name: 'a/ONE' },
    { full_name: 'a/b/c' },
    null,
    { full_name: 'b/two', stargazers_count: -3, pushed_at: 'soon', description: ` a\n${'b'.repeat(300)}` },
  ]
  // The given total of 1 is less than the two repositories kept, so it's raised to 2.
  expect(parseBrowseAnswer({ items, total_count: 1, incomplete_results: true })).toEqual({
    status: 'ok',
    total: 2,
    incomplete: true,
    items: [
      {
        repo: 'A/one',
        owner: 'A',
        name: 'one',
        description: null,
        stars: 12,
        pushedAt: '2026-01-02T03:04:05Z',
        archived: true,
      },
      {
        repo: 'b/two',
        owner: 'b',
        name: 'two',
        description: `a ${'b'.repeat(297)}…`,
        stars: 0,
        pushedAt: null,
        archived: false,
      },
    ],
  })
  // Only the first 30 entries are read, while the larger total is left as it came.
  const many = Array.from({ length: 40 }, (_, index) => ({ full_name: `a/${index}` }))
  expect(parseBrowseAnswer({ items: many, total_count: 1000 })).toMatchObject({
    total: 1000,
    items: { length: 30 },
  })
})

const LIMITED = 'GitHub allows 10 searches a minute without signing in. Try again'
// The clock stands at 999.5 seconds. A reset at 1037.2 is 37.7 seconds away, rounded up to 38. One
// at 900 has passed, and then "in a minute" is said although retry-after offers 5.
test.each([
  [403, { 'x-ratelimit-remaining': '0', 'x-ratelimit-reset': '1037.2' }, '', `${LIMITED} in 38s.`],
  [
    403,
    { 'x-ratelimit-remaining': '0', 'x-ratelimit-reset': '900', 'retry-after': '5' },
    '',
    `${LIMITED} in a minute.`,
  ],
  [429, { 'retry-after': '7' }, 'API Rate Limit exceeded', `${LIMITED} in 7s.`],
  [429, {}, 'rate limit', `${LIMITED} in a minute.`],
  [403, {}, '', 'GitHub refused the search (HTTP 403).'],
  [500, {}, 'rate limit', 'GitHub refused the search (HTTP 500).'],
])('a %i with %j is explained', (status, headers, text, message) => {
  expect(refusalOf({ status, headers: new Headers(headers) }, text, 1_000_000 - 500)).toMatchObject({
    message,
  })
})

async function answerTo(listener: RequestListener, timeoutMs?: number) {
  const server = createServer(listener).listen(0, '127.0.0.1')
  // Until the server listens, it has no address to read the port from.
  await new Promise(resolve => server.once('listening', resolve))
  try {
    const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    return await searchPlugins('x', 'stars', base, timeoutMs)
  } finally {
    // A listener that never answers leaves its connection open, and close() alone would wait for
    // it.
    server.closeAllConnections()
    server.close()
  }
}

test('whatever happens to a search, the person reads what it was', async () => {
  const reasonOf = async (listener: RequestListener, timeoutMs?: number) => {
    const answer = await answerTo(listener, timeoutMs)
    return answer.status === 'error' ? answer.message : answer.total
  }
  expect(await reasonOf((_, response) => response.end('{"items":[],"total_count":3}'))).toBe(3)
  expect(await reasonOf((_, response) => response.end('[]'))).toMatch('not a search result')
  expect(await reasonOf(({ socket }) => socket.destroy())).toMatch('Could not reach GitHub')
  // 600 ms are rounded to whole seconds for the message, which makes 1.
  expect(await reasonOf(() => {}, 600)).toBe('GitHub did not answer in 1s.')
  // Nine bytes are promised and one is sent: the headers arrive, so the fetch succeeds, and the
  // timeout strikes while the body is read.
  const half: RequestListener = (_, response) => response.writeHead(200, { 'content-length': 9 }).write('{')
  expect(await reasonOf(half, 600)).toBe('The answer from GitHub was cut off.')
  expect(await searchPlugins('x', 'stars', undefined)).toMatchObject({ message: 'Search is off here.' })
})
