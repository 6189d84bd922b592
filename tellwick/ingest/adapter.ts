import type { HintFetchResult } from '../hints/provider'
import type { FeedbackAdapter, SubmitResult } from '../queue/feedback-queue'
import type { FeedbackReport } from '../report/report'
import { fieldsOf, nullableString } from '../report/values'
import { buildCorvelEnvelope } from './envelope'

/** Where reports go from the service, for whoever wants to know. */
export interface CorvelConnection {
  collector: 'corvel'
  project: { id: string | null; name: string | null }
  linear: { connected: boolean; teamName: string | null; projectName: string | null; autoExport: boolean }
  sondrelSlug: string | null
}

export interface RequestOptions {
  method: 'GET' | 'POST'
  headers: Record<string, string>
  body?: string
  /** It goes on when the page ends. */
  keepalive?: boolean
}

export interface RequestAnswer {
  status: number
  headers: { get(name: string): string | null }
  text(): Promise<string>
}

/** As the page's own `fetch`: fails when there is no answer. */
export type SendRequest = (url: string, options: RequestOptions) => Promise<RequestAnswer>

export interface CorvelAdapterOptions {
  /** An address, or a path on the page's own host. */
  endpoint?: string
  token?: string | null
  fetch?: SendRequest
  warn?(message: string): void
}

export type CorvelAdapter = Required<Omit<FeedbackAdapter, 'hintsCacheKey'>> &
  Pick<FeedbackAdapter, 'hintsCacheKey'>

const CORVEL_DEFAULT_ENDPOINT = '/api/feedback'
const RETRYABLE_STATUS = [408, 425, 429, 500, 502, 503, 504]
/** Browsers refuse more. */
const KEEPALIVE_BODY_LIMIT_BYTES = 64 * 1024

/** Speaks to the service. Whatever fails is an answer, too. */
export function createCorvelAdapter(options: CorvelAdapterOptions = {}): CorvelAdapter {
  const { token } = options
  const endpoint = options.endpoint?.trim() || CORVEL_DEFAULT_ENDPOINT
  const authorization: Record<string, string> = token ? { Authorization: `Bearer ${token}` } : {}
  // The page's own may be replaced meanwhile, such as by those who watch it.
  const findFetch = () => options.fetch ?? (globalThis.fetch as SendRequest | undefined)
  const warn = (message: string) => {
    try {
      options.warn?.(message)
    } catch {
      // Nobody hears it then.
    }
  }

  /** Null when there is no answer, for whatever reason. */
  const request = async (url: string, sent: RequestOptions) => {
    try {
      return (await findFetch()?.(url, sent)) ?? null
    } catch {
      return null
    }
  }
  const ask = async (place: string, headers: Record<string, string> = {}) => {
    const base = absoluteEndpoint(endpoint)?.replace(/\/+$/, '')
    return base
      ? request(`${base}/${place}`, { method: 'GET', headers: { ...authorization, ...headers } })
      : null
  }

  return {
    hintsCacheKey: hintsCacheKeyFrom(endpoint),
    async submit(report) {
      const url = absoluteEndpoint(endpoint)
      if (!url) {
        warn(
          `tellwick: endpoint "${endpoint}" 를 절대 URL 로 만들 수 없다(오리진 없음). 앱에서는 endpoint 를 절대 URL 로 지정해야 한다.`,
        )
        return failed(false)
      }
      if (!findFetch()) {
        warn('tellwick: fetch 를 찾지 못했다(전송을 미룬다).')
        return failed(true)
      }
      const answer = await request(url, requestFor(report, authorization))
      if (!answer) {
        warn('tellwick: 전송에 실패했다(네트워크). 큐에 남겨 다시 시도한다.')
        return failed(true)
      }
      const text = await answer.text().catch(() => '')
      const { warning, ...result } = judge(answer.status, answer.headers.get('Retry-After'), text)
      if (warning) warn(warning)
      return result
    },
    async fetchConnection() {
      const answer = await ask('connection')
      if (!answer || !isSuccess(answer.status)) return null
      return parseConnection(parseJson(await answer.text().catch(() => '')))
    },
    async fetchHints(etag): Promise<HintFetchResult> {
      const answer = await ask('hints', etag === null ? {} : { 'If-None-Match': etag })
      if (!answer) return { kind: 'fail' }
      const { status, headers } = answer
      if (status === 304) return { kind: 'not-modified' }
      if (!isSuccess(status)) return { kind: 'fail', permanent: status === 401 || status === 403 }
      const raw = parseJson(await answer.text().catch(() => ''))
      return raw === undefined ? { kind: 'fail' } : { kind: 'ok', raw, etag: headers.get('ETag') }
    },
  }
}

/** Null for a path where there is no page to which it could belong. */
function absoluteEndpoint(endpoint: string): string | null {
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(endpoint)) return endpoint
  const origin = globalThis.location?.origin
  return origin ? `${origin}/${endpoint.replace(/^\//, '')}` : null
}

/** Each project of the service has suggestions of its own. */
function hintsCacheKeyFrom(endpoint: string): string | undefined {
  const last = endpoint.split(/[?#]/, 1)[0]!.split('/').filter(Boolean).at(-1)
  return last === 'verify' ? undefined : last
}

function requestFor(report: FeedbackReport, authorization: Record<string, string>): RequestOptions {
  const body = JSON.stringify(buildCorvelEnvelope(report))
  const headers = {
    'Content-Type': 'application/json',
    // However often it is sent, it is one report.
    'Idempotency-Key': report.clientSubmissionId,
    ...authorization,
  }
  return { method: 'POST', headers, body, keepalive: byteLengthOf(body) <= KEEPALIVE_BODY_LIMIT_BYTES }
}

/** Where bytes can't be counted, each character may take three. */
const byteLengthOf = (text: string) =>
  globalThis.TextEncoder ? new TextEncoder().encode(text).length : 3 * text.length

const isSuccess = (status: number) => status >= 200 && status < 300
const failed = (retryable: boolean, more: Partial<SubmitResult> = {}): SubmitResult => ({
  ok: false,
  id: null,
  retryable,
  retryAfterMs: null,
  ...more,
})

/** What the answer means for the report, with what there is to say about it. */
export function judge(
  status: number,
  retryAfter: string | null,
  text: string,
): SubmitResult & { warning?: string } {
  const reason = reasonFrom(text)
  if (!isSuccess(status)) {
    if (!RETRYABLE_STATUS.includes(status)) {
      return { ...failed(false), warning: `tellwick: 수집 응답 ${status} (재시도하지 않는다)${reason}` }
    }
    const retryAfterMs = parseRetryAfterMs(retryAfter)
    return status === 429
      ? {
          ...failed(true, { retryAfterMs, rateLimited: true }),
          warning: `tellwick: 수집 한도에 걸렸다(429). 잠시 뒤 다시 시도한다.${reason}`,
        }
      : {
          ...failed(true, { retryAfterMs }),
          warning: `tellwick: 수집 응답 ${status} (다시 시도한다)${reason}`,
        }
  }
  const said = parseJson(text)
  // Something on the way answered in the service's place.
  if (typeof said !== 'object' || said === null) {
    const warning = `tellwick: 수집 응답 ${status} 의 본문이 JSON 이 아니다. 다시 시도한다.${reason}`
    return { ...failed(true), warning }
  }
  if (fieldsOf(said)['ok'] === true) return { ...failed(false), ok: true, id: idFrom(said) }
  const warning = `tellwick: 수집 서버가 제보를 거절했다(${status}). 재시도하지 않는다.${reason}`
  return { ...failed(false), warning }
}

const MAX_REASON_CHARS = 200
const MAX_PLAIN_REASON_CHARS = 120

/** Why the service refused, in its own words. */
function reasonFrom(text: string): string {
  const said = parseJson(text)
  const { code, message } = fieldsOf(said)
  const reason =
    said === undefined || said === null
      ? text.trim().slice(0, MAX_PLAIN_REASON_CHARS)
      : [code, message].filter(nullableString).join(': ').slice(0, MAX_REASON_CHARS)
  return reason && ` — ${reason}`
}

/** Seconds. A date says nothing that could be relied on. */
function parseRetryAfterMs(value: string | null): number | null {
  const seconds = value === null ? Number.NaN : Number(value)
  return Number.isFinite(seconds) && seconds >= 0 ? Math.round(seconds * 1000) : null
}

/** Undefined for what is none. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

function idFrom(said: unknown): string | null {
  const { annotationId, id, data } = fieldsOf(said)
  return nullableString(annotationId) ?? nullableString(id) ?? nullableString(fieldsOf(data)['id'])
}

function parseConnection(said: unknown): CorvelConnection | null {
  const { ok, project, linear, sondrel } = fieldsOf(said)
  if (ok !== true) return null
  const { id, name } = fieldsOf(project)
  const { connected, teamName, projectName, autoExport } = fieldsOf(linear)
  return {
    collector: 'corvel',
    project: { id: nullableString(id), name: nullableString(name) },
    linear: {
      connected: connected === true,
      teamName: nullableString(teamName),
      projectName: nullableString(projectName),
      autoExport: autoExport === true,
    },
    sondrelSlug: nullableString(fieldsOf(sondrel)['slug']),
  }
}
