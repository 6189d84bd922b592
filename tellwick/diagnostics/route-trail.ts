import { type RouteWatcher, stripQueryHash } from '../route-watcher'

/** The area of a page's storage that ends with its tab. */
export type RouteStorage = Pick<Storage, 'getItem' | 'setItem'>

/** Moves to one route in a row. */
export interface RouteEntry {
  /** Of the first, in milliseconds. */
  at: number
  from: string | null
  to: string
  count: number
}

interface RouteTrailOptions {
  limit?: number
  key?: string
  now?(): number
  storage?: RouteStorage | null
}

const ROUTE_TRAIL_LIMIT = 20
const ROUTE_TRAIL_KEY = 'tellwick:route-trail'

/** The last routes that the page showed, also before it was loaded anew. */
export class RouteTrail {
  private readonly limit: number
  private readonly key: string
  private readonly now: () => number
  private storage: RouteStorage | null
  private entries: readonly RouteEntry[]
  private stop = () => {}

  constructor(options: RouteTrailOptions = {}) {
    this.limit = options.limit ?? ROUTE_TRAIL_LIMIT
    this.key = options.key ?? ROUTE_TRAIL_KEY
    this.now = options.now ?? Date.now
    this.storage = options.storage ?? null
    this.entries = this.lastOf(this.readStored())
  }

  get size(): number {
    return this.entries.length
  }

  /** One watcher at a time: two would note each move twice. */
  watch(watcher: RouteWatcher): void {
    this.unwatchRoutes()
    try {
      this.stop = watcher(route => this.record(route))
    } catch {
      // Nobody tells the routes then.
    }
  }

  unwatchRoutes(): void {
    const { stop } = this
    this.stop = () => {}
    try {
      stop()
    } catch {
      // It is forgotten anyway.
    }
  }

  record(route: string): void {
    const to = normalizeRoutePath(route)
    const last = this.entries.at(-1)
    this.keep(
      last?.to === to
        ? this.entries.with(-1, { ...last, count: last.count + 1 })
        : [...this.entries, { at: this.now(), from: last?.to ?? null, to, count: 1 }],
    )
  }

  snapshot(): readonly RouteEntry[] {
    return this.entries
  }

  clear(): void {
    this.keep([])
  }

  /** What is stored there comes first; null keeps the trail in memory only. */
  attachStorage(storage: RouteStorage | null): void {
    // It holds these very entries.
    if (storage === this.storage) return
    this.storage = storage
    if (storage) this.keep([...this.readStored(), ...this.entries])
  }

  private keep(entries: readonly RouteEntry[]): void {
    this.entries = this.lastOf(entries)
    try {
      this.storage?.setItem(this.key, JSON.stringify(this.entries))
    } catch {
      // The trail then lasts as long as the page.
    }
  }

  private lastOf = (entries: readonly RouteEntry[]) => (this.limit > 0 ? entries.slice(-this.limit) : [])

  private readStored(): RouteEntry[] {
    try {
      return parseEntries(this.storage?.getItem(this.key) ?? null)
    } catch {
      return []
    }
  }
}

const normalizeRoutePath = (route: string): string => stripQueryHash(route).trim() || '/'

export function parseEntries(text: string | null): RouteEntry[] {
  try {
    const stored: unknown = JSON.parse(text ?? '[]')
    return Array.isArray(stored) ? stored.flatMap(parseEntry) : []
  } catch {
    return []
  }
}

function parseEntry(stored: Partial<RouteEntry> | null): RouteEntry[] {
  const { at, from, to, count } = stored ?? {}
  if (typeof at !== 'number' || typeof to !== 'string') return []
  const isCount = typeof count === 'number' && count >= 1
  return [{ at, from: typeof from === 'string' ? from : null, to, count: isCount ? Math.floor(count) : 1 }]
}
