import { isoTime } from '../report/context'
import type { RouteWatcher } from '../route-watcher'
import { sanitizeUrl } from './clean-url'
import { type RouteEntry, type RouteStorage, RouteTrail } from './route-trail'
import { type ConsoleLevel, watchConsole, watchRequests } from './watched-functions'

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
  level: ConsoleLevel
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
  networkLimit?: number
  logLimit?: number
  routeLimit?: number
  routeStorage?: RouteStorage | null
  now?(): number
  iso?(time: number): string
}

export interface InstallOptions extends Pick<CollectorOptions, 'routeStorage' | 'now' | 'iso'> {
  /** Requests that are nobody's business, such as those of the reports themselves. */
  excludeMatcher?(request: { url: string; method: string }): boolean
  logs?: keyof typeof LEVELS
  watchRoutes?: RouteWatcher
}

const NETWORK_BUFFER_LIMIT = 30
const LOG_BUFFER_LIMIT = 50
const MAX_LOG_MESSAGE_CHARS = 2000
/** Whole pictures may stand in an address. */
const MAX_URL_CHARS = 2000
const MAX_REASON_CHARS = 200

const LEVELS = {
  problems: ['warn', 'error'],
  all: ['warn', 'error', 'log'],
  off: [],
} as const satisfies Record<string, readonly ConsoleLevel[]>

/** The last so many of something. */
class Recent<Entry> {
  private entries: readonly Entry[] = []

  constructor(private readonly limit: number) {}

  add(entry: Entry): void {
    const most = Math.floor(this.limit)
    this.entries = most > 0 ? [...this.entries, entry].slice(-most) : []
  }

  list = () => this.entries

  clear(): void {
    this.entries = []
  }
}

/**
 * Remembers the page's last requests, warnings and routes for reports. It does so in place of the page's own functions,
 * and must never break them.
 */
export class DiagnosticsCollector {
  private readonly network: Recent<NetworkEntry>
  private readonly logs: Recent<LogEntry>
  private readonly trail: RouteTrail
  private now: () => number
  private iso: (time: number) => string
  /** Puts the page's own functions back. Null while none is replaced. */
  private restore: (() => void) | null = null
  private excludeMatcher: InstallOptions['excludeMatcher']

  constructor(options: CollectorOptions = {}) {
    this.now = options.now ?? Date.now
    this.iso = options.iso ?? isoTime
    this.network = new Recent(options.networkLimit ?? NETWORK_BUFFER_LIMIT)
    this.logs = new Recent(options.logLimit ?? LOG_BUFFER_LIMIT)
    const { routeLimit: limit, routeStorage: storage } = options
    this.trail = new RouteTrail({ now: () => this.now(), ...(limit !== undefined && { limit }), storage })
  }

  install(options: InstallOptions = {}): void {
    if (this.restore) return
    const { excludeMatcher, logs = 'problems', routeStorage, watchRoutes } = options
    this.excludeMatcher = excludeMatcher
    this.now = options.now ?? this.now
    this.iso = options.iso ?? this.iso
    const undo = [
      ...watchRequests(this.begin),
      ...LEVELS[logs].map(level => watchConsole(level, values => this.log(level, values))),
    ]
    this.restore = () => {
      for (const put of undo) put()
    }
    if (routeStorage !== undefined) this.trail.attachStorage(routeStorage)
    if (watchRoutes) this.trail.watch(watchRoutes)
  }

  /** What was noted stays, and goes on with the next `install`. */
  uninstall(): void {
    this.restore?.()
    this.restore = null
    this.trail.unwatchRoutes()
  }

  snapshot(): DiagnosticsSnapshot {
    return { network: this.network.list(), logs: this.logs.list(), routes: this.trail.snapshot() }
  }

  clear(): void {
    this.network.clear()
    this.logs.clear()
    this.trail.clear()
  }

  /** A request has begun. Answers what to call when it is over. */
  private begin = (address: string, givenMethod: string) => {
    const request = {
      method: (givenMethod || 'GET').toUpperCase(),
      url: sanitizeUrl(address).slice(0, MAX_URL_CHARS),
    }
    const isExcluded = this.isExcluded(request)
    const start = this.now()
    return (status: number | null, error?: unknown) => {
      if (isExcluded) return
      this.network.add({
        ...request,
        status,
        ok: status !== null && status >= 200 && status < 300,
        errorMessage: error === undefined ? null : failureReason(error),
        durationMs: Math.max(0, Math.round(this.now() - start)),
        at: this.iso(start),
      })
    }
  }

  private isExcluded(request: { url: string; method: string }): boolean {
    try {
      return this.excludeMatcher?.(request) === true
    } catch {
      return false
    }
  }

  private log(level: ConsoleLevel, values: readonly unknown[]): void {
    const message = values.map(asText).join(' ').slice(0, MAX_LOG_MESSAGE_CHARS)
    this.logs.add({ level, message, at: this.iso(this.now()) })
  }
}

/** The one of the page. It outlives whoever installs it. */
export const sharedDiagnostics = new DiagnosticsCollector()

/** Only the message: the error itself may hold what was sent. */
function failureReason(error: unknown): string {
  const reason = error instanceof Error ? error.message : asText(error)
  return reason.slice(0, MAX_REASON_CHARS) || '네트워크 실패'
}

function asText(value: unknown): string {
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
