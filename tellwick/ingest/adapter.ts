import type { HintFetchResult, HintSource } from '../hints/provider'
import type { FeedbackAdapter, SubmitResult } from '../queue/feedback-queue'
import type { FeedbackReport } from '../report/report'
import { buildCorvelEnvelope } from './envelope'

/** Where reports go from the service, for whoever wants to know. */
export interface CorvelConnection {
  project: string | null
  linear: { teamName: string | null; projectName: string | null; autoExport: boolean } | null
  sondrelSlug: string | null
}

export interface RequestOptions {
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: string
}

export interface RequestAnswer {
  status: number
  header(name: string): string | null
  body: string
}

/** Fails when there is no answer. What the service wants to know of the sender is added on the way. */
export type SendRequest = (url: string, options: RequestOptions) => Promise<RequestAnswer>

export interface CorvelAdapter extends FeedbackAdapter, HintSource {
  hintsCacheKey: string
  /** Null when the service doesn't say. */
  fetchConnection(): Promise<CorvelConnection | null>
}

const RETRYABLE_STATUS = [408, 425, 429, 500, 502, 503, 504]

export function createCorvelAdapter(endpoint: string, send: SendRequest): CorvelAdapter {
  const base = endpoint.replace(/\/+$/, '')
  const ask = (place: string, headers: Record<string, string> = {}) =>
    send(`${base}/${place}`, { method: 'GET', headers })
  return {
    hintsCacheKey: base.split('/').at(-1)!,
    async submit(report) {
      return judge(await send(endpoint, requestFor(report)).catch(() => null))
    },
    async fetchConnection() {
      try {
        const { status, body } = await ask('connection')
        return isSuccess(status) ? parseConnection(JSON.parse(body)) : null
      } catch {
        return null
      }
    },
    async fetchHints(etag): Promise<HintFetchResult> {
      const { status, header, body } = await ask('hints', etag === null ? {} : { 'If-None-Match': etag })
      if (status === 304) return { kind: 'not-modified' }
      if (!isSuccess(status)) return { kind: 'fail', permanent: status === 401 || status === 403 }
      return { kind: 'ok', raw: JSON.parse(body), etag: header('ETag') }
    },
  }
}

function requestFor(report: FeedbackReport): RequestOptions {
  const headers = {
    'Content-Type': 'application/json',
    // However often it is sent, it is one report.
    'Idempotency-Key': report.clientSubmissionId,
  }
  return { method: 'POST', headers, body: JSON.stringify(buildCorvelEnvelope(report)) }
}

const isSuccess = (status: number) => status >= 200 && status < 300
const failed = (retryable: boolean, more: Partial<SubmitResult> = {}): SubmitResult => ({
  ok: false,
  id: null,
  retryable,
  retryAfterMs: null,
  ...more,
})

/** What the answer means for the report; null when there was none. */
export function judge(answer: RequestAnswer | null): SubmitResult {
  if (!answer) return failed(true)
  const { status, body } = answer
  if (!isSuccess(status)) {
    if (!RETRYABLE_STATUS.includes(status)) return failed(false)
    const retryAfterMs = parseRetryAfterMs(answer.header('Retry-After'))
    return failed(true, { retryAfterMs, rateLimited: status === 429 })
  }
  const said = parseRecord(body)
  // Something on the way answered in the service's place.
  if (!said) return failed(true)
  return said['ok'] === true ? { ...failed(false), ok: true, id: idFrom(said) } : failed(false)
}

function parseRetryAfterMs(value: string | null): number | null {
  const seconds = value === null ? Number.NaN : Number(value)
  return Number.isFinite(seconds) && seconds >= 0 ? Math.round(seconds * 1000) : null
}

function parseRecord(text: string): Record<string, unknown> | null {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

const textOf = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null)
const fieldsOf = (value: unknown) =>
  (typeof value === 'object' && value ? value : {}) as Record<string, unknown>

const idFrom = ({ annotationId, id, data }: Record<string, unknown>) =>
  textOf(annotationId) ?? textOf(id) ?? textOf(fieldsOf(data)['id'])

function parseConnection(body: unknown): CorvelConnection | null {
  const { ok, project, linear, sondrel } = fieldsOf(body)
  if (ok !== true) return null
  const { connected, teamName, projectName, autoExport } = fieldsOf(linear)
  return {
    project: textOf(fieldsOf(project)['name']),
    linear:
      connected === true
        ? { teamName: textOf(teamName), projectName: textOf(projectName), autoExport: autoExport === true }
        : null,
    sondrelSlug: textOf(fieldsOf(sondrel)['slug']),
  }
}
