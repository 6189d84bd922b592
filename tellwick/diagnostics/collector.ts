import { sanitizeUrl } from './clean-url'
import { type RouteEntry, type RouteStorage, RouteTrail } from './route-trail'

export interface NetworkEntry {
  method: string
  url: string
  /** Null when no answer came. */
  status: number | null
  ok: boolean
  errorMessage: string | null
  durationMs: number
  at: string
}

export interface LogEntry {
  level: 'warn' | 'error' | 'log'
  message: string
  at: string
}

/** What the page did lately, each list with the oldest first. */
export interface DiagnosticsSnapshot {
  network: readonly NetworkEntry[]
  logs: readonly LogEntry[]
  routes: readonly RouteEntry[]
}

interface CollectorOptions {
  /** Requests that are nobody's business, such as those of the reports themselves. */
  isExcluded(url: string): boolean
  /** What the page shows, as a path. */
  route: string
  routeStorage: RouteStorage | null
}

const NETWORK_BUFFER_LIMIT = 30
const LOG_BUFFER_LIMIT = 50
const MAX_LOG_MESSAGE_CHARS = 2000
/** Whole pictures may stand in an address. */
const MAX_URL_CHARS = 2000
const MAX_REASON_CHARS = 200
const PROBLEMS = ['warn', 'error'] as const

/**
 * Remembers the page's last requests, warnings and routes for reports. It does so in place of the page's own functions,
 * and must never break them.
 */
export function collectDiagnostics({ isExcluded, route, routeStorage }: CollectorOptions) {
  const network: NetworkEntry[] = []
  const logs: LogEntry[] = []
  const trail = new RouteTrail(routeStorage)
  trail.record(route)

  const begin = (url: string, method: string) => {
    const entry = { method: method.toUpperCase(), url: sanitizeUrl(url).slice(0, MAX_URL_CHARS) }
    const start = Date.now()
    return (status: number | null, error?: unknown) => {
      if (isExcluded(entry.url)) return
      push(network, NETWORK_BUFFER_LIMIT, {
        ...entry,
        status,
        ok: status !== null && status >= 200 && status < 300,
        errorMessage: error === undefined ? null : failureReason(error),
        durationMs: Math.max(0, Date.now() - start),
        at: new Date(start).toISOString(),
      })
    }
  }
  const log = (level: LogEntry['level'], values: unknown[]) => {
    const message = values.map(asText).join(' ').slice(0, MAX_LOG_MESSAGE_CHARS)
    push(logs, LOG_BUFFER_LIMIT, { level, message, at: new Date().toISOString() })
  }

  const restore = [
    watchFetch(begin),
    watchRequestObjects(begin),
    ...PROBLEMS.map(level => watchConsole(level, log)),
  ]
  return {
    snapshot: (): DiagnosticsSnapshot => ({
      network: [...network],
      logs: [...logs],
      routes: trail.snapshot(),
    }),
    stop() {
      for (const undo of restore) undo()
    },
  }
}

type Begin = (url: string, method: string) => (status: number | null, error?: unknown) => void

function watchFetch(begin: Begin): () => void {
  const own = globalThis.fetch
  const watched: typeof fetch = async (input, init) => {
    const request = input instanceof Request ? input : null
    const ended = begin(request?.url ?? String(input), init?.method ?? request?.method ?? 'GET')
    try {
      const answer = await own(input, init)
      ended(answer.status)
      return answer
    } catch (error) {
      ended(null, error)
      throw error
    }
  }
  globalThis.fetch = watched
  return () => {
    if (globalThis.fetch === watched) globalThis.fetch = own
  }
}

function watchRequestObjects(begin: Begin): () => void {
  const { prototype } = XMLHttpRequest
  const { open } = prototype
  function watched(this: XMLHttpRequest, ...args: unknown[]) {
    const [method, url] = args as [string, string | URL]
    this.addEventListener(
      'loadstart',
      () => {
        const ended = begin(String(url), method)
        this.addEventListener('loadend', () => ended(this.status || null), { once: true })
      },
      { once: true },
    )
    return Reflect.apply(open, this, args)
  }
  prototype.open = watched as typeof open
  return () => {
    if (prototype.open === watched) prototype.open = open
  }
}

function watchConsole(
  level: (typeof PROBLEMS)[number],
  log: (level: LogEntry['level'], values: unknown[]) => void,
): () => void {
  const own = console[level]
  const watched = (...values: unknown[]) => {
    log(level, values)
    own.apply(console, values)
  }
  console[level] = watched
  return () => {
    if (console[level] === watched) console[level] = own
  }
}

/** Only the message: the error itself may hold what was sent. */
function failureReason(error: unknown): string {
  const reason = error instanceof Error ? error.message : asText(error)
  return reason.slice(0, MAX_REASON_CHARS) || '네트워크 실패'
}

export function asText(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) return `${value.name}: ${value.message}`
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    try {
      return String(value)
    } catch {
      return '[unserializable]'
    }
  }
}

function push<Entry>(entries: Entry[], limit: number, entry: Entry): void {
  entries.push(entry)
  if (entries.length > limit) entries.shift()
}
