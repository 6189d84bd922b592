import type { KitStorage } from '../storage'
import { withTimeout } from '../timeout'
import { HINT_DISPLAY_DEFAULT, type HintCatalog, parseHintCatalog } from './catalog'

export type HintFetchResult =
  | { kind: 'ok'; raw: unknown; etag: string | null }
  | { kind: 'not-modified' }
  /** `permanent`: the service refuses whoever asks. */
  | { kind: 'fail'; permanent?: boolean }

export interface HintSource {
  fetchHints(etag: string | null): Promise<HintFetchResult>
}

interface HintCacheEntry extends HintCatalog {
  etag: string | null
  fetchedAt: number
  failedAt: number | null
}

const CACHE_KEY_PREFIX = 'tellwick:hints:'
const HINT_TTL_MS = 24 * 60 * 60 * 1000
const HINT_FAIL_COOLDOWN_MS = 5 * 60 * 1000
const HINT_TIMEOUT_MS = 5000
const NOTHING: HintCacheEntry = {
  version: null,
  etag: null,
  fetchedAt: 0,
  maxDisplay: HINT_DISPLAY_DEFAULT,
  hints: [],
  failedAt: null,
}

/** The service's suggestions, kept for a day. Whatever goes wrong, there are only fewer of them. */
export class HintProvider {
  private entry: HintCacheEntry | null = null
  private isRefused = false

  constructor(
    private readonly source: HintSource,
    private readonly storage: KitStorage,
    private readonly cacheKey: string,
    private readonly now = Date.now,
  ) {}

  /** Null as long as there is nothing to suggest. */
  catalog(): HintCatalog | null {
    return this.entry && this.entry.hints.length > 0 ? this.entry : null
  }

  async load(): Promise<void> {
    try {
      const text = await this.storage.get(CACHE_KEY_PREFIX + this.cacheKey)
      this.entry = parseCacheEntry(JSON.parse(text ?? 'null'))
    } catch {
      // Asked for anew.
    }
  }

  /** Asks the service, unless what is known is new enough or it failed a moment ago. */
  async refresh(): Promise<void> {
    const { entry } = this
    const now = this.now()
    if (this.isRefused || (entry && now - entry.fetchedAt < HINT_TTL_MS)) return
    if (entry?.failedAt != null && now - entry.failedAt < HINT_FAIL_COOLDOWN_MS) return
    const answer = await withTimeout(this.source.fetchHints(entry?.etag ?? null), HINT_TIMEOUT_MS).catch(
      (): HintFetchResult => ({ kind: 'fail' }),
    )
    const fetchedAt = this.now()
    if (answer.kind === 'ok') {
      const catalog = parseHintCatalog(answer.raw)
      if (catalog) await this.keep({ ...catalog, etag: answer.etag, fetchedAt, failedAt: null })
    } else if (answer.kind === 'not-modified') {
      if (entry) await this.keep({ ...entry, fetchedAt, failedAt: null })
    } else {
      this.isRefused = answer.permanent === true
      await this.keep({ ...(entry ?? NOTHING), failedAt: fetchedAt })
    }
  }

  private async keep(entry: HintCacheEntry): Promise<void> {
    this.entry = entry
    // In a full storage it is asked for again by the next page.
    await this.storage.set(CACHE_KEY_PREFIX + this.cacheKey, JSON.stringify(entry)).catch(() => {})
  }
}

function parseCacheEntry(stored: Partial<HintCacheEntry> | null): HintCacheEntry | null {
  const isEntry =
    Array.isArray(stored?.hints) &&
    typeof stored.fetchedAt === 'number' &&
    typeof stored.maxDisplay === 'number'
  return isEntry ? { ...NOTHING, ...stored } : null
}
