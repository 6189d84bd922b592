import { EventEmitter } from 'node:events'
import type { UsageAlertSettings } from '../../shared/records/settings'
import type { UsageAlert, UsageSnapshot } from '../../shared/usage'
import { askFolders } from '../disk/answering'
import { asRecord, type JsonRecord } from '../disk/json-record'
import { readCodexUsage } from './codex-usage'
import { toWindow, WEEK_MINUTES } from './usage-window'

const CODEX_POLL_INTERVAL_MS = 60_000
const CODEX_TIME_LIMIT_MS = 30_000
const FIVE_HOURS_MINUTES = 300
const MOST_FIRED_KEYS = 64
const KEPT_FIRED_KEYS = 32

/** A limit is used up to the share at which the person wants to hear of it. */
interface UsageEvents {
  update: [snapshot: UsageSnapshot]
  /** Once for each limit, and again after its reset. */
  threshold: [alert: UsageAlert]
}

/** Keeps what is known of the limits of the person's subscriptions. */
export class UsageTracker extends EventEmitter<UsageEvents> {
  private snapshot: UsageSnapshot = {}
  private timer: NodeJS.Timeout | undefined
  private isReading = false
  private readonly fired = new Set<string>()

  constructor(
    private readonly codexSessions: () => string,
    /** Null while nobody could see an alert; it is given later then. */
    private readonly alertSettings: () => UsageAlertSettings | null,
    private readonly now: () => number = Date.now,
  ) {
    super()
  }

  start(): void {
    this.timer = setInterval(() => void this.pollCodex(), CODEX_POLL_INTERVAL_MS)
    void this.pollCodex()
  }

  stop(): void {
    clearInterval(this.timer)
  }

  getSnapshot(): UsageSnapshot {
    return this.snapshot
  }

  /** Takes what Claude Code gives its status line. Without a subscription, that tells of no limits. */
  ingestClaudeStatusLine(payload: JsonRecord): void {
    const contextPercent = asRecord(payload['context_window'])['used_percentage']
    const limits = payload['rate_limits']
    if ((limits ?? contextPercent ?? null) === null) return
    const fiveHour = asRecord(asRecord(limits)['five_hour'])
    const sevenDay = asRecord(asRecord(limits)['seven_day'])
    const { claude } = this.snapshot
    this.update({
      claude: {
        fiveHour:
          toWindow(fiveHour['used_percentage'], fiveHour['resets_at'], FIVE_HOURS_MINUTES, '5h') ??
          claude?.fiveHour,
        sevenDay:
          toWindow(sevenDay['used_percentage'], sevenDay['resets_at'], WEEK_MINUTES, '7d') ??
          claude?.sevenDay,
        ...(typeof contextPercent === 'number' && { contextPercent }),
        updatedAt: this.now(),
      },
    })
  }

  /** One reading at a time, however long the disk takes. */
  private async pollCodex(): Promise<void> {
    if (this.isReading) return
    this.isReading = true
    try {
      await askFolders()
      const tooLate = AbortSignal.timeout(CODEX_TIME_LIMIT_MS)
      const usage = await readCodexUsage(this.codexSessions(), this.now(), tooLate)
      if (usage) this.update({ codex: { ...usage, updatedAt: this.now() } })
    } catch (error) {
      console.error('[UsageTracker] Codex usage read failed:', error)
    } finally {
      this.isReading = false
    }
  }

  private update(part: UsageSnapshot): void {
    this.snapshot = { ...this.snapshot, ...part }
    this.emit('update', this.snapshot)
    this.checkThresholds()
  }

  private checkThresholds(): void {
    const settings = this.alertSettings()
    if (!settings?.enabled) return
    const { claudeThresholdPercent, codexThresholdPercent } = settings
    const { claude, codex } = this.snapshot
    const limits = [
      { tool: 'claude', window: claude?.fiveHour, threshold: claudeThresholdPercent },
      { tool: 'claude', window: claude?.sevenDay, threshold: claudeThresholdPercent },
      { tool: 'codex', window: codex?.weekly, threshold: codexThresholdPercent },
    ] as const
    for (const { tool, window, threshold } of limits) {
      if (!window || threshold <= 0 || window.usedPercent < threshold) continue
      const { label, usedPercent, resetsAt } = window
      const key = `${tool}:${label}:${resetsAt ?? 'unknown'}`
      if (this.fired.has(key)) continue
      this.fired.add(key)
      this.emit('threshold', { tool, label, usedPercent, threshold, resetsAt })
    }
    if (this.fired.size <= MOST_FIRED_KEYS) return
    for (const key of [...this.fired].slice(0, -KEPT_FIRED_KEYS)) this.fired.delete(key)
  }
}
