import type { HintSource } from '../hints/provider'
import type { CorvelConnection } from '../ingest/adapter'
import { type Lock, webLock } from '../lock'
import type { FeedbackReport } from '../report/report'
import type { KitStorage } from '../storage'
import { defaultBackoff } from './backoff'

/** What became of one attempt. */
export interface SubmitResult {
  ok: boolean
  /** The service's own id. */
  id: string | null
  /** Another attempt may succeed. */
  retryable: boolean
  retryAfterMs: number | null
  rateLimited?: boolean
}

/** Sends reports, and may know more of where they go. */
export interface FeedbackAdapter extends Partial<HintSource> {
  submit(report: FeedbackReport): Promise<SubmitResult>
  /** Under which its suggestions are kept. */
  hintsCacheKey?: string | undefined
  /** Null when the service doesn't say. */
  fetchConnection?(): Promise<CorvelConnection | null>
}

/** What became of a report for good. */
export interface Outcome {
  delivered: boolean
  id: string | null
}

export interface SubmitOutcome extends Outcome {
  /** It waits for another attempt. */
  queued: boolean
}

export interface QueueStatus {
  state: 'idle' | 'sending' | 'pending'
  pending: number
  lastError: null | 'retryable' | 'rate-limited' | 'non-retryable'
}

interface QueuedReport {
  report: FeedbackReport
  attempts: number
  /** Null: now. */
  nextAttemptAt: number | null
  enqueuedAt: number
  rateLimited?: boolean
  screenshotDropped?: boolean
}

interface QueueOptions {
  storage: KitStorage
  adapter: FeedbackAdapter
  /** Shared by all queues over one storage. */
  lock?: Lock
  /** How often to look for what is due; 0 for never by itself. */
  flushIntervalMs?: number
  /** How long to wait after so many failures. */
  backoff?: typeof defaultBackoff
  now?: () => number
  warn?: (...words: unknown[]) => void
}

const QUEUE_KEY = 'tellwick:queue'
const OUTCOMES_KEY = 'tellwick:outcomes'
const SENDING_LOCK = 'tellwick:sending'
const MAX_QUEUE_ITEMS = 50
const MAX_QUEUE_AGE_MS = 7 * 24 * 60 * 60 * 1000
const MAX_OUTCOMES = 100
const FLUSH_INTERVAL_MS = 30_000

/**
 * The only way to send a report. Each is stored before anything else and leaves the storage once it is delivered, refused
 * or given up, whatever ends the page meanwhile. Several pages may share one storage: changes take turns and begin with
 * what is stored, and one page sends at a time.
 */
export class FeedbackQueue {
  readonly adapter: FeedbackAdapter
  private readonly storage: KitStorage
  private readonly lock: Lock
  private readonly flushIntervalMs: number
  private readonly backoff: typeof defaultBackoff
  private readonly now: () => number
  private readonly warn: (...words: unknown[]) => void
  private readonly listeners = new Set<(status: QueueStatus) => void>()
  private outcomes = new Map<string, Outcome>()
  private scheduled: Promise<void> | null = null
  private pending = 0
  private isSending = false
  private lastError: QueueStatus['lastError'] = null
  private timer: ReturnType<typeof setInterval> | undefined

  constructor(options: QueueOptions) {
    this.storage = options.storage
    this.adapter = options.adapter
    this.lock = options.lock ?? webLock()
    this.flushIntervalMs = options.flushIntervalMs ?? FLUSH_INTERVAL_MS
    this.backoff = options.backoff ?? defaultBackoff
    this.now = options.now ?? Date.now
    this.warn = options.warn ?? ((...words) => console.warn(...words))
  }

  /** Sends what is stored, now and from time to time, and as soon as there is a network again. */
  start(): void {
    this.stop()
    if (this.flushIntervalMs > 0) this.timer = setInterval(() => void this.flush(), this.flushIntervalMs)
    globalThis.addEventListener?.('online', this.retryNow)
    void this.retryNow()
  }

  stop(): void {
    clearInterval(this.timer)
    globalThis.removeEventListener?.('online', this.retryNow)
  }

  async submit(report: FeedbackReport): Promise<SubmitOutcome> {
    const { clientSubmissionId: id } = report
    await this.store(report)
    await this.flush()
    const queued = (await this.read()).some(entry => entry.report.clientSubmissionId === id)
    const outcome = queued ? undefined : this.outcomes.get(id)
    return { delivered: outcome?.delivered ?? false, id: outcome?.id ?? null, queued }
  }

  /** For whoever doesn't want to know what becomes of it. */
  async enqueue(report: FeedbackReport): Promise<void> {
    await this.store(report)
    void this.flush()
  }

  /** How many are stored, due or not. */
  async size(): Promise<number> {
    return (await this.read()).length
  }

  /** One look at all that is due. Whoever asks before it begins shares it. */
  flush(): Promise<void> {
    this.scheduled ??= this.lock(SENDING_LOCK, async () => {
      // Some locks begin at once when nobody has them, such as that of Node.js.
      await null
      this.scheduled = null
      return this.sendDue()
    })
    return this.scheduled
  }

  /** Doesn't wait any longer, save where the service asked for it. */
  retryNow = async (): Promise<void> => {
    await this.change(entries =>
      entries.some(waitsByItself)
        ? entries.map(entry => (waitsByItself(entry) ? { ...entry, nextAttemptAt: null } : entry))
        : entries,
    )
    await this.flush()
  }

  getStatus(): QueueStatus {
    const { pending, lastError } = this
    return { state: this.isSending ? 'sending' : pending > 0 ? 'pending' : 'idle', pending, lastError }
  }

  /** Null while the report waits, and once it is long forgotten. */
  getOutcome(clientSubmissionId: string): Outcome | null {
    return this.outcomes.get(clientSubmissionId) ?? null
  }

  /** Tells the status at once, and after every attempt. */
  subscribe(listener: (status: QueueStatus) => void): () => void {
    this.listeners.add(listener)
    this.tell(listener)
    return () => void this.listeners.delete(listener)
  }

  private notify(): void {
    for (const listener of [...this.listeners]) this.tell(listener)
  }

  /** A report is stored or sent, whatever those do who hear of it. */
  private tell(listener: (status: QueueStatus) => void): void {
    try {
      listener(this.getStatus())
    } catch (error) {
      this.warn('tellwick: 큐 상태를 듣는 쪽에서 오류가 났다', error)
    }
  }

  private async store(report: FeedbackReport): Promise<void> {
    await this.change(entries => {
      this.outcomes.delete(report.clientSubmissionId)
      const added = [...entries, { report, attempts: 0, nextAttemptAt: null, enqueuedAt: this.now() }]
      return this.drop(
        added,
        Math.max(0, added.length - MAX_QUEUE_ITEMS),
        `tellwick: 대기 큐가 ${MAX_QUEUE_ITEMS}건을 넘어 가장 오래된 제보를 버렸다`,
      )
    })
  }

  private async sendDue(): Promise<void> {
    const entries = await this.read()
    const now = this.now()
    const due = entries.filter(({ nextAttemptAt }) => nextAttemptAt === null || nextAttemptAt <= now)
    this.isSending = due.length > 0
    this.notify()
    try {
      for (const { report } of due) await this.send(report.clientSubmissionId)
    } finally {
      if (this.isSending) {
        this.isSending = false
        this.notify()
      }
    }
  }

  private async send(id: string): Promise<void> {
    const isMeant = ({ report }: QueuedReport) => report.clientSubmissionId === id
    // It may have been dropped meanwhile, to make room for a newer one.
    const report = (await this.read()).find(isMeant)?.report
    if (!report) return
    const result = await this.attempt(report)
    await this.change(entries => {
      const index = entries.findIndex(isMeant)
      const entry = entries[index]
      if (!entry) return entries
      if (result.ok || !result.retryable) {
        this.settle(id, { delivered: result.ok, id: result.ok ? result.id : null })
        return entries.toSpliced(index, 1)
      }
      return entries.with(index, this.postponed(entry, result))
    })
    if (result.ok) this.lastError = null
    else if (result.retryable) this.lastError = result.rateLimited ? 'rate-limited' : 'retryable'
    else {
      this.lastError = 'non-retryable'
      this.warn('tellwick: 재시도 불가 실패로 제보를 버렸다', id)
    }
    this.notify()
  }

  private async attempt(report: FeedbackReport): Promise<SubmitResult> {
    try {
      return await this.adapter.submit(report)
    } catch (error) {
      this.warn('tellwick: 어댑터가 예외를 던졌다(일시 실패로 처리)', error)
      return { ok: false, id: null, retryable: true, retryAfterMs: null }
    }
  }

  private postponed(entry: QueuedReport, { retryAfterMs, rateLimited = false }: SubmitResult): QueuedReport {
    const attempts = entry.attempts + 1
    const nextAttemptAt = this.now() + this.backoff(attempts, retryAfterMs, rateLimited)
    return { ...entry, attempts, rateLimited, nextAttemptAt }
  }

  private read(): Promise<QueuedReport[]> {
    return this.change(entries => entries)
  }

  /** Reads what is stored and writes what `edit` makes of it, unless that is the same list. */
  private change(edit: (entries: QueuedReport[]) => QueuedReport[]): Promise<QueuedReport[]> {
    return this.lock(QUEUE_KEY, async () => {
      const knownOutcomes = await this.loadOutcomes()
      const stored = await this.load()
      const wanted = edit(this.withoutExpired(stored))
      // First what became of a report: should the page end in between, that is sent again under its key.
      if (wanted !== stored) await this.saveOutcomes(knownOutcomes)
      const entries = wanted === stored ? stored : await this.persist(wanted)
      this.pending = entries.length
      return entries
    })
  }

  private async load(): Promise<QueuedReport[]> {
    const text = await this.readText(QUEUE_KEY)
    if (!text) return []
    try {
      const stored: unknown = JSON.parse(text)
      return Array.isArray(stored) ? stored.filter(isQueuedReport).map(entry => this.normalized(entry)) : []
    } catch {
      this.warn('tellwick: 큐가 손상돼 초기화했다')
      return []
    }
  }

  private async readText(key: string): Promise<string | null> {
    try {
      return await this.storage.get(key)
    } catch (error) {
      this.warn('tellwick: 큐를 읽지 못했다', error)
      return null
    }
  }

  private normalized(entry: QueuedReport): QueuedReport {
    const isTime = (value: unknown) => typeof value === 'number' && value >= 0
    return {
      ...entry,
      attempts: isTime(entry.attempts) ? entry.attempts : 0,
      nextAttemptAt: isTime(entry.nextAttemptAt) ? entry.nextAttemptAt : null,
      enqueuedAt: isTime(entry.enqueuedAt) ? entry.enqueuedAt : this.now(),
    }
  }

  private withoutExpired(entries: QueuedReport[]): QueuedReport[] {
    const now = this.now()
    const isExpired = ({ enqueuedAt }: QueuedReport) => now - enqueuedAt > MAX_QUEUE_AGE_MS
    const expired = entries.filter(isExpired)
    if (expired.length === 0) return entries
    for (const { report } of expired) this.giveUp(report)
    this.warn(`tellwick: 보관 기간(7일)이 지난 제보 ${expired.length}건을 정리했다`)
    return entries.filter(entry => !isExpired(entry))
  }

  private drop(entries: QueuedReport[], count: number, reason: string): QueuedReport[] {
    for (const { report } of entries.slice(0, count)) {
      this.giveUp(report)
      this.warn(reason, report.clientSubmissionId)
    }
    return entries.slice(count)
  }

  private giveUp({ clientSubmissionId }: FeedbackReport): void {
    this.settle(clientSubmissionId, { delivered: false, id: null })
  }

  /** In a full storage, all pictures go before the first report does: what somebody wrote outlives them. */
  private async persist(entries: QueuedReport[]): Promise<QueuedReport[]> {
    let kept = entries
    for (;;) {
      const knownOutcomes = this.outcomesText()
      try {
        await this.storage.set(QUEUE_KEY, JSON.stringify(kept))
        return kept
      } catch (error) {
        if (kept.length === 0) {
          this.warn('tellwick: 큐를 저장하지 못했다', error)
          return kept
        }
        kept = this.smaller(kept)
        await this.saveOutcomes(knownOutcomes)
      }
    }
  }

  private smaller(entries: QueuedReport[]): QueuedReport[] {
    const index = entries.findIndex(({ report }) => report.screenshot)
    const entry = entries[index]
    if (!entry) return this.drop(entries, 1, 'tellwick: 저장 한도를 넘어 가장 오래된 제보를 버렸다')
    this.warn(
      'tellwick: 저장 한도를 넘어 스크린샷을 떼어내고 제보만 보관한다',
      entry.report.clientSubmissionId,
    )
    const report = { ...entry.report, screenshot: null }
    return entries.with(index, { ...entry, report, screenshotDropped: true })
  }

  private settle(id: string, outcome: Outcome): void {
    this.outcomes.delete(id)
    this.outcomes.set(id, outcome)
  }

  private outcomesText = () => JSON.stringify([...this.outcomes].slice(-MAX_OUTCOMES))

  /** Another page, or an earlier one, may have sent what this one wants to know of. Answers what is stored. */
  private async loadOutcomes(): Promise<string> {
    const text = await this.readText(OUTCOMES_KEY)
    try {
      const stored = JSON.parse(text ?? '[]') as [string, Outcome][]
      this.outcomes = new Map([...this.outcomes, ...stored].slice(-2 * MAX_OUTCOMES))
    } catch {
      // What can't be read is written anew.
    }
    return text ?? '[]'
  }

  private async saveOutcomes(known: string): Promise<void> {
    const text = this.outcomesText()
    // In a full storage this page alone knows them.
    if (text !== known) await this.storage.set(OUTCOMES_KEY, text).catch(() => {})
  }
}

const waitsByItself = ({ rateLimited, nextAttemptAt }: QueuedReport) => !rateLimited && nextAttemptAt !== null

const isQueuedReport = (entry: unknown): entry is QueuedReport =>
  typeof (entry as QueuedReport | null)?.report?.clientSubmissionId === 'string'
