import { expect, test } from 'vitest'
import type { ElementDescription } from '../picking/describe-element'
import type { FeedbackReport } from '../report/report'
import { createCorvelAdapter, judge, type SendRequest } from './adapter'

const answer = (status: number, body = '', headers: Record<string, string> = {}) => ({
  status,
  body,
  header: (name: string) => headers[name] ?? null,
})

test.each([
  ['accepted', answer(200, '{"ok":true,"annotationId":"a1"}'), { ok: true, id: 'a1' }],
  ['accepted, with the id inside', answer(201, '{"ok":true,"data":{"id":"d1"}}'), { ok: true, id: 'd1' }],
  ['no answer', null, { ok: false, retryable: true }],
  ['busy', answer(503, '', { 'Retry-After': '1.5' }), { ok: false, retryable: true, retryAfterMs: 1500 }],
  ['a date to wait for', answer(503, '', { 'Retry-After': 'Fri' }), { retryable: true, retryAfterMs: null }],
  ['too many', answer(429), { ok: false, retryable: true, rateLimited: true, retryAfterMs: null }],
  ['gone', answer(404), { ok: false, retryable: false }],
  ['nonsense', answer(200, '<html>'), { ok: false, retryable: true }],
  ['nothing in it', answer(200, ''), { ok: false, retryable: true }],
  ['refused', answer(200, '{"ok":"true"}'), { ok: false, retryable: false }],
])('judges an answer: %s', (_, said, result) => {
  expect(judge(said)).toMatchObject(result)
})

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
    user: { id: 'guest_1', isGuest: true },
    timezone: 'UTC',
    clientTimestamp: '2026-01-02T03:04:05.000Z',
    web: { viewport: { width: 10, height: 20, devicePixelRatio: 1 }, userAgent: 'browser' },
    diagnostics: null,
    extra: { appVersion: '1' },
  },
}

test('sends all that the service reads, under the report’s own key', async () => {
  const sent: Parameters<SendRequest>[] = []
  const adapter = createCorvelAdapter('https://maker.test/in/project', async (...request) => {
    sent.push(request)
    return answer(200, '{"ok":true,"id":"1"}')
  })
  await adapter.submit(REPORT)
  const [[url, { headers, body }]] = sent as [Parameters<SendRequest>]
  expect(url).toBe('https://maker.test/in/project')
  expect(headers['Idempotency-Key']).toBe('key')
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

test('asks for suggestions and for the connection beside the address of reports', async () => {
  const asked: string[] = []
  const adapter = createCorvelAdapter('https://maker.test/in/project/', async (url, { headers }) => {
    asked.push(`${url} ${headers['If-None-Match'] ?? ''}`.trim())
    if (url.endsWith('/hints')) return answer(asked.length > 1 ? 304 : 200, '{"ok":true}', { ETag: 'e' })
    return answer(200, '{"ok":true,"linear":{"connected":true,"teamName":"Product"}}')
  })
  expect(adapter.hintsCacheKey).toBe('project')
  expect(await adapter.fetchHints(null)).toEqual({ kind: 'ok', raw: { ok: true }, etag: 'e' })
  expect(await adapter.fetchHints('e')).toEqual({ kind: 'not-modified' })
  expect(await adapter.fetchConnection()).toEqual({
    project: null,
    linear: { teamName: 'Product', projectName: null, autoExport: false },
    sondrelSlug: null,
  })
  expect(asked).toEqual([
    'https://maker.test/in/project/hints',
    'https://maker.test/in/project/hints e',
    'https://maker.test/in/project/connection',
  ])
})
