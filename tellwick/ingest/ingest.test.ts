/*
 * Checks the way of a report from envelope to verdict, and the two questions that the adapter asks
 * beside it. Answers are judged directly through judge, while the other tests put a fake in place
 * of fetch and look at what reached it. The test without an address needs a global scope that has
 * no location yet, so its steps have to keep their order.
 */
import { expect, test, vi } from 'vitest'
import type { ElementDescription } from '../picking/describe-element'
import type { FeedbackReport } from '../report/report'
import { createCorvelAdapter, judge, type SendRequest } from './adapter'
import { buildCorvelEnvelope } from './envelope'

/**
 * Stands in for a fetch response with just the three members that the adapter reads. Header names
 * are matched exactly here, unlike in a browser, so a test has to spell them as the adapter does,
 * such as "ETag".
 */
const answer = (status: number, body = '', headers: Record<string, string> = {}) => ({
  status,
  headers: { get: (name: string) => headers[name] ?? null },
  text: async () => body,
})

// The warning is taken out of each expectation because it is a pattern to match, whereas
// toMatchObject compares the remaining fields by value. A 200 alone proves nothing: "<html>" is no
// JSON and is to be retried, but {"ok":"true"} is JSON without a true ok and is final.
test.each([
  ['accepted', 200, '{"ok":true,"annotationId":"a1"}', { ok: true, id: 'a1' }],
  ['accepted, with the id inside', 201, '{"ok":true,"data":{"id":"d1"}}', { ok: true, id: 'd1' }],
  ['too many', 429, '', { retryable: true, rateLimited: true, retryAfterMs: null }],
  [
    'gone',
    404,
    '{"code":"gone","message":"No such project"}',
    { retryable: false, warning: / — gone: No such/ },
  ],
  ['nonsense', 200, '<html>', { ok: false, retryable: true, warning: / — <html>$/ }],
  ['nothing in it', 200, '', { ok: false, retryable: true, warning: /다시 시도한다\.$/ }],
  ['refused', 200, '{"ok":"true"}', { ok: false, retryable: false, warning: /거절했다\(200\)/ }],
])(
  'judges an answer: %s',
  (_, status, text, { warning, ...result }: Record<string, unknown> & { warning?: RegExp }) => {
    const judged = judge(status, null, text)
    expect(judged).toMatchObject(result)
    // A row without a pattern accepts whatever was said. The row for 429 relies on that, since
    // judge does warn there.
    expect(judged.warning ?? '').toMatch(warning ?? /(?:)/)
  },
)

// The status is 503 because the header is read only for statuses that may be retried. "1.5" counts
// as seconds and gives 1500 ms; a date turns into NaN and, like a negative number, gives null.
test.each([
  ['1.5', 1500],
  ['', 0],
  ['Fri, 01 Jan 2027 00:00:00 GMT', null],
  ['-1', null],
  [null, null],
])('waits as long as "%s" says', (retryAfter, retryAfterMs) => {
  expect(judge(503, retryAfter, '')).toMatchObject({ retryable: true, retryAfterMs })
})

/**
 * Shared by the tests below, which spread it into a copy when they need something else. The blank
 * comment and the long fraction in the pin are there to set off the fallback text and the
 * rounding.
 */
const REPORT: FeedbackReport = {
  clientSubmissionId: 'key',
  kind: 'annotation',
  comment: '  ',
  priority: 'high',
  screenshot: { base64: 'AAAA', contentType: 'image/jpeg' },
  pin: { x: 0.123456, y: 1 },
  element: {
    tag: 'button',
    id: null,
    className: 'save',
    text: 'Save',
    boundingBox: null,
    attributes: { class: 'save', 'data-twk-source': 'src/app.tsx:12:5', 'react-components': 'App > Save' },
    selector: 'button',
  } satisfies ElementDescription,
  hintIds: ['h1'],
  createdAt: '2026-01-02T03:04:05.678Z',
  context: {
    app: 'test',
    url: 'https://maker.test/',
    sessionId: 's',
    screen: null,
    source: { screenId: null, sourceFile: null },
    platform: 'web',
    native: null,
    user: { id: 'guest_1', email: null, isGuest: true },
    timezone: 'UTC',
    clientTimestamp: '2026-01-02T03:04:05.000Z',
    web: { viewport: { width: 10, height: 20, devicePixelRatio: 1 }, userAgent: 'browser' },
    diagnostics: null,
    extra: { appVersion: '1' },
  },
}

test('sends all that the service reads, under the report’s own key', async () => {
  const sent: Parameters<SendRequest>[] = []
  // The spaces around the address must be gone by the time it is requested.
  const adapter = createCorvelAdapter({
    endpoint: ' https://maker.test/in/project ',
    token: 'secret',
    fetch: async (...request) => {
      sent.push(request)
      return answer(200, '{"ok":true,"id":"1"}')
    },
  })
  await adapter.submit(REPORT)
  const [[url, { headers, body, keepalive }]] = sent as [Parameters<SendRequest>]
  expect(url).toBe('https://maker.test/in/project')
  expect(headers).toMatchObject({ 'Idempotency-Key': 'key', Authorization: 'Bearer secret' })
  // This body is far below the limit of 64 * 1024 bytes, so the request may outlive the page.
  expect(keepalive).toBe(true)
  expect(JSON.parse(body!)).toMatchObject({
    clientSubmissionId: 'key',
    clientType: 'web',
    event: 'report.create',
    timestamp: Date.parse(REPORT.createdAt),
    priority: 'high',
    url: 'https://maker.test/',
    report: {
      comment: '(코멘트 없음)',
      pin: { x: 12.346, y: 100 },
      element: { tag: 'button', path: 'button', cssClasses: 'save', reactComponents: 'App > Save' },
      web: { route: null, viewport: { width: 10 }, userAgent: 'browser' },
      screenshotBase64: 'AAAA',
      network: [],
      context: {
        kind: 'annotation',
        user: { id: 'guest_1', name: null, isGuest: true },
        source: { screenId: null, sourceFile: 'src/app.tsx', sourceLine: 12 },
        hintIds: ['h1'],
        extra: { appVersion: '1' },
      },
    },
  })
})

test('tells where an application that is no page was, and who used it', () => {
  const { context } = REPORT
  // With no element picked, the source can come only from the context, and with no url, the
  // address is made up from the screen. The role given here must win over the default null.
  const envelope = buildCorvelEnvelope({
    ...REPORT,
    element: null,
    context: {
      ...context,
      platform: 'native',
      screen: 'Orders',
      url: null,
      user: { id: 'u1', email: 'kim@shop.test', isGuest: false, role: 'admin' },
      source: { screenId: 'orders', sourceFile: null },
      web: null,
    },
  })
  expect(envelope).toMatchObject({
    clientType: 'app',
    url: 'app://Orders',
    report: {
      web: null,
      context: {
        platform: 'native',
        user: { id: 'u1', name: null, email: 'kim@shop.test', role: 'admin', isGuest: false },
        source: { screenId: 'orders', sourceFile: null, sourceLine: null },
      },
    },
  })
})

test('asks for suggestions and for the connection beside the address of reports', async () => {
  const asked: string[] = []
  // The slash at the end has to be dropped before "hints" is appended, or the address would
  // contain two in a row.
  const adapter = createCorvelAdapter({
    endpoint: 'https://maker.test/in/project/',
    fetch: async (url, { headers }) => {
      // Noted before answering, so the length is already 1 during the first request. That makes
      // the first answer for hints a 200 and the second a 304; asking for the connection earlier
      // would shift this.
      asked.push(`${url} ${headers['If-None-Match'] ?? ''}`.trim())
      if (url.endsWith('/hints')) return answer(asked.length > 1 ? 304 : 200, '{"ok":true}', { ETag: 'e' })
      return answer(200, '{"ok":true,"linear":{"connected":true,"teamName":"Product"}}')
    },
  })
  expect(adapter.hintsCacheKey).toBe('project')
  expect(await adapter.fetchHints(null)).toEqual({ kind: 'ok', raw: { ok: true }, etag: 'e' })
  expect(await adapter.fetchHints('e')).toEqual({ kind: 'not-modified' })
  // The answer names neither project nor slug, and what is absent comes out as null, or as false
  // for autoExport.
  expect(await adapter.fetchConnection()).toEqual({
    collector: 'corvel',
    project: { id: null, name: null },
    linear: { connected: true, teamName: 'Product', projectName: null, autoExport: false },
    sondrelSlug: null,
  })
  expect(asked).toEqual([
    'https://maker.test/in/project/hints',
    'https://maker.test/in/project/hints e',
    'https://maker.test/in/project/connection',
  ])
})

test('gives a report up that has nowhere to go, and keeps one that nobody could send', async () => {
  const warn = vi.fn()
  const fails = async () => {
    throw new Error('offline')
  }
  // A default path without an origin gives no address, so the adapter stops before it calls fetch.
  // Trying again would not help, hence retryable is false.
  const withoutOrigin = createCorvelAdapter({ warn, fetch: fails })
  expect(await withoutOrigin.submit(REPORT)).toMatchObject({ ok: false, retryable: false })
  expect(await withoutOrigin.fetchConnection()).toBeNull()
  expect(await withoutOrigin.fetchHints(null)).toEqual({ kind: 'fail' })

  vi.stubGlobal('location', { origin: 'https://shop.test' })
  const asked: string[] = []
  // No fetch is passed to the adapter below, so it looks up the global one when it sends.
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url)
    return answer(500)
  })
  expect(await createCorvelAdapter({ warn }).submit(REPORT)).toMatchObject({ retryable: true })
  expect(asked).toEqual(['https://shop.test/api/feedback'])
  expect(await createCorvelAdapter({ warn, fetch: fails }).submit(REPORT)).toMatchObject({ retryable: true })
  // Without any fetch the report is kept too, since one may be there at the next try.
  vi.stubGlobal('fetch', undefined)
  expect(await createCorvelAdapter({ warn }).submit(REPORT)).toMatchObject({ retryable: true })
  // The first ten characters, "tellwick: ", are skipped. Four submits gave four warnings in this
  // order; the failed questions for hints and connection added none.
  expect(warn.mock.calls.map(([message]) => message.slice(10, 20))).toEqual([
    'endpoint "',
    '수집 응답 500 ',
    '전송에 실패했다(네',
    'fetch 를 찾지',
  ])
})

// The key is the last part of the path, with the query cut off first: "/api/feedback?debug=1"
// gives "feedback". An address ending in "verify" gets no key.
test.each([
  ['https://maker.test/in/project/verify', undefined],
  ['/api/feedback?debug=1', 'feedback'],
  ['', 'feedback'],
])('keeps suggestions of "%s" under %s', (endpoint, key) => {
  expect(createCorvelAdapter({ endpoint }).hintsCacheKey).toBe(key)
})
