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

const ROUTE_TRAIL_LIMIT = 20
const ROUTE_TRAIL_KEY = 'tellwick:route-trail'

/** The last routes that the page showed, also before it was loaded anew. */
export class RouteTrail {
  private entries: RouteEntry[]

  constructor(private readonly storage: RouteStorage | null) {
    this.entries = parseEntries(this.readStored()).slice(-ROUTE_TRAIL_LIMIT)
  }

  record(route: string): void {
    const to = route.split(/[?#]/, 1)[0]!.trim() || '/'
    const last = this.entries.at(-1)
    this.entries =
      last?.to === to
        ? this.entries.with(-1, { ...last, count: last.count + 1 })
        : [...this.entries, { at: Date.now(), from: last?.to ?? null, to, count: 1 }].slice(
            -ROUTE_TRAIL_LIMIT,
          )
    try {
      this.storage?.setItem(ROUTE_TRAIL_KEY, JSON.stringify(this.entries))
    } catch {
      // The trail then lasts as long as the page.
    }
  }

  snapshot(): readonly RouteEntry[] {
    return this.entries
  }

  private readStored(): string | null {
    try {
      return this.storage?.getItem(ROUTE_TRAIL_KEY) ?? null
    } catch {
      return null
    }
  }
}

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
