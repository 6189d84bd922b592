import type { KitStorage } from '../storage'
import { withTimeout } from '../timeout'
import { HINT_DISPLAY_DEFAULT, type Hint, type HintCatalog, parseHintCatalog } from './catalog'

export type HintFetchResult =
  | { kind: 'ok'; raw: unknown; etag: string | null }
  | { kind: 'not-modified' }
  /** `permanent`: the service refuses whoever asks. */
  | { kind: 'fail'; permanent?: boolean }

export interface HintSource {
  /** Nobody waits any more for an answer once `signal` has said so. Not every native host has such signals. */
  fetchHints(etag: string | null, signal?: AbortSignal): Promise<HintFetchResult>
}

interface HintProviderOptions {
  /** Null where nobody is asked. */
  source?: HintSource | null
  /** Null where nothing is kept. */
  storage?: KitStorage | null
  cacheKey?: string
  /** In place of the service's. */
  staticHints?: readonly Hint[]
  now?(): number
  warn?(message: string): void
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

/** Suggestions, kept for a day. Whatever goes wrong, there are only fewer of them. */
export class HintProvider {
  private readonly storageKey: string
  private readonly now: () => number
  private entry: HintCacheEntry | null
  private running: Promise<void> | null = null
  private isRefused = false
  private hasWarnedOfFailure = false

  constructor(private readonly options: HintProviderOptions) {
    const { cacheKey = 'default', staticHints: hints, now = Date.now } = options
    this.storageKey = CACHE_KEY_PREFIX + cacheKey
    this.now = now
    this.entry = hints ? { ...NOTHING, hints } : null
  }

  /** Null as long as there is nothing to suggest. */
  catalog(): HintCatalog | null {
    return this.entry && this.entry.hints.length > 0 ? this.entry : null
  }

  async load(): Promise<void> {
    const { storage, staticHints } = this.options
    if (!storage || staticHints) return
    try {
      const text = await storage.get(this.storageKey)
      this.entry = parseCacheEntry(JSON.parse(text ?? 'null'))
    } catch (error) {
      this.warn(`tellwick: 힌트 캐시를 읽지 못했다(${error})`)
    }
  }

  /** Asks the service, unless what is known is new enough or it failed a moment ago. Whoever asks meanwhile shares it. */
  refresh(): Promise<void> {
    const { source, staticHints } = this.options
    if (!source || staticHints) return Promise.resolve()
    this.running ??= this.ask(source).finally(() => {
      this.running = null
    })
    return this.running
  }

  private async ask(source: HintSource): Promise<void> {
    const { entry } = this
    const now = this.now()
    if (this.isRefused || (entry && now - entry.fetchedAt < HINT_TTL_MS)) return
    if (entry?.failedAt != null && now - entry.failedAt < HINT_FAIL_COOLDOWN_MS) return
    const waiting = globalThis.AbortController && new AbortController()
    const fail = (): HintFetchResult => {
      waiting?.abort()
      return { kind: 'fail' }
    }
    const asked = Promise.resolve().then(() => source.fetchHints(entry?.etag ?? null, waiting?.signal))
    const answer = await withTimeout(asked, HINT_TIMEOUT_MS).catch(fail)
    const fetchedAt = this.now()
    if (answer.kind === 'ok') {
      const catalog = parseHintCatalog(answer.raw)
      if (catalog) await this.keep({ ...catalog, etag: answer.etag, fetchedAt, failedAt: null })
      else this.warn('tellwick: 힌트 응답이 스키마를 벗어나 기존 캐시를 유지한다')
    } else if (answer.kind === 'not-modified') {
      if (entry) await this.keep({ ...entry, fetchedAt, failedAt: null })
    } else {
      this.isRefused = answer.permanent === true
      this.warnOfFailure()
      await this.keep({ ...(entry ?? NOTHING), failedAt: fetchedAt })
    }
  }

  /** Only whoever builds the page can do something about it. */
  private warnOfFailure(): void {
    if (this.hasWarnedOfFailure || !detectDevBuild()) return
    this.hasWarnedOfFailure = true
    this.warn(
      this.isRefused
        ? 'tellwick: 힌트 요청이 거부됐다(401/403) — 이 세션에서는 다시 시도하지 않는다'
        : 'tellwick: 힌트 요청이 실패했다 — 잠시 뒤 다시 시도한다',
    )
  }

  private async keep(entry: HintCacheEntry): Promise<void> {
    this.entry = entry
    try {
      await this.options.storage?.set(this.storageKey, JSON.stringify(entry))
    } catch (error) {
      // In a full storage it is asked for again by the next page.
      this.warn(`tellwick: 힌트 캐시를 저장하지 못했다(${error})`)
    }
  }

  private warn(message: string): void {
    this.options.warn?.(message)
  }
}

declare const process: { env: { NODE_ENV?: string } }

/** Native hosts have a flag for it, and most bundlers write the mode into the code. */
function detectDevBuild(): boolean {
  const { __DEV__: flag } = globalThis as { __DEV__?: unknown }
  if (typeof flag === 'boolean') return flag
  try {
    return (process.env.NODE_ENV ?? 'production') !== 'production'
  } catch {
    return false
  }
}

function parseCacheEntry(stored: Partial<HintCacheEntry> | null): HintCacheEntry | null {
  const isEntry =
    Array.isArray(stored?.hints) &&
    typeof stored.fetchedAt === 'number' &&
    typeof stored.maxDisplay === 'number'
  return isEntry ? { ...NOTHING, ...stored } : null
}
