import { appendFileSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { DEFAULT_USAGE_ALERTS, type UsageAlertSettings } from '../../shared/records/settings'
import type { UsageAlert } from '../../shared/usage'
import { appUsageForPhone } from './app-usage'
import { parseCodexUsage } from './codex-usage'
import { UsageTracker } from './usage-tracker'

let sessions: string
let alerts: UsageAlert[]
let settings: UsageAlertSettings | null
let tracker: UsageTracker
beforeEach(() => {
  sessions = mkdtempSync(join(tmpdir(), 'usage-'))
  settings = DEFAULT_USAGE_ALERTS
  alerts = []
  tracker = new UsageTracker(
    () => sessions,
    () => settings,
    () => 1000,
  )
  tracker.on('threshold', alert => alerts.push(alert))
})
afterEach(() => {
  tracker.stop()
  rmSync(sessions, { recursive: true })
})

describe('Claude Code', () => {
  const limit = (used_percentage: number, resets_at?: number) => ({ used_percentage, resets_at })

  test('the status line’s figures are kept until there are new ones', () => {
    tracker.ingestClaudeStatusLine({ model: {}, context_window: { used_percentage: null } })
    expect(tracker.getSnapshot()).toEqual({})

    tracker.ingestClaudeStatusLine({
      rate_limits: { five_hour: limit(104, 500), seven_day: limit(20) },
      context_window: { used_percentage: 12 },
    })
    const fiveHour = { usedPercent: 100, resetsAt: 500, windowMinutes: 300, label: '5h' }
    const sevenDay = { usedPercent: 20, resetsAt: null, windowMinutes: 10_080, label: '7d' }
    expect(tracker.getSnapshot()).toEqual({
      claude: { fiveHour, sevenDay, contextPercent: 12, updatedAt: 1000 },
    })
    expect(appUsageForPhone(tracker.getSnapshot())).toEqual({
      claude: {
        fiveHour: { usedPercent: 100, resetsAt: '1970-01-01T00:08:20.000Z' },
        sevenDay: { usedPercent: 20, resetsAt: null },
        updatedAt: 1000,
      },
    })

    tracker.ingestClaudeStatusLine({ context_window: { used_percentage: 13 } })
    expect(tracker.getSnapshot().claude).toEqual({ fiveHour, sevenDay, contextPercent: 13, updatedAt: 1000 })
    tracker.ingestClaudeStatusLine({ rate_limits: { seven_day: limit(21) } })
    expect(tracker.getSnapshot().claude).toMatchObject({ fiveHour, sevenDay: { usedPercent: 21 } })
    expect(tracker.getSnapshot().claude).not.toHaveProperty('contextPercent')
  })

  test('each limit alerts once, and again after its reset', () => {
    const use = (percent: number, resetsAt: number) =>
      tracker.ingestClaudeStatusLine({ rate_limits: { five_hour: limit(percent, resetsAt) } })
    use(79.9, 500)
    expect(alerts).toEqual([])
    use(85, 500)
    use(86, 500)
    expect(alerts).toEqual([{ tool: 'claude', label: '5h', usedPercent: 85, threshold: 80, resetsAt: 500 }])
    use(90, 600)
    expect(alerts).toHaveLength(2)
    const silent = [{ claudeThresholdPercent: 0 }, { enabled: false }]
    for (settings of [...silent.map(change => ({ ...DEFAULT_USAGE_ALERTS, ...change })), null]) use(90, 700)
    expect(alerts).toHaveLength(2)
    settings = DEFAULT_USAGE_ALERTS
    use(90, 700)
    expect(alerts).toHaveLength(3)
  })
})

describe('Codex', () => {
  const line = (rate_limits: unknown) =>
    `${JSON.stringify({ type: 'event_msg', payload: { type: 'token_count', info: null, rate_limits } })}\n`
  const limit = (used_percent: number, window_minutes?: number) => ({
    used_percent,
    window_minutes,
    resets_at: 500,
  })
  const weekly = (usedPercent: number, windowMinutes = 10_080) => ({
    weekly: { usedPercent, windowMinutes, resetsAt: 500, label: '7d' },
  })

  test.each([
    ['the limit of a week', line({ primary: limit(1, 300), secondary: limit(2, 10_080) }), weekly(2)],
    ['also beside a longer one', line({ primary: limit(1, 10_080), secondary: limit(2, 43_200) }), weekly(1)],
    ['else the longest', line({ primary: limit(1, 60), secondary: limit(2, 300) }), weekly(2, 300)],
    ['or the first', line({ primary: limit(1), secondary: limit(2) }), weekly(1)],
    ['the last ones count', line({ primary: limit(1) }) + line({ primary: limit(2) }), weekly(2)],
    ['none in the last event', line({ primary: limit(1) }) + line(null), weekly(1)],
    [
      'a line half written',
      line({ primary: limit(1) }) + line({ primary: limit(2) }).slice(0, -9),
      weekly(1),
    ],
    ['the plan', line({ primary: limit(1), plan_type: 'pro' }), { ...weekly(1), planType: 'pro' }],
    ['without limits', line({ primary: null, secondary: null }), null],
    ['merely spoken of', `${JSON.stringify({ text: line({ primary: limit(1) }) })}\n`, null],
  ])('%s', (_, text, usage) => {
    expect(parseCodexUsage(text)).toEqual(usage)
  })

  /** Written to so long ago. */
  const rollout = (name: string, percent: number, days: number) => {
    const path = join(sessions, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, `${'x'.repeat(600_000)}\n${line({ primary: limit(percent) })}`)
    const time = Date.now() / 1000 - days * 86_400
    utimesSync(path, time, time)
    return path
  }
  /** One reading. */
  const read = async () => {
    const reader = new UsageTracker(
      () => sessions,
      () => settings,
    )
    reader.on('threshold', alert => alerts.push(alert))
    onTestFinished(() => reader.stop())
    const updated = new Promise(resolve => reader.once('update', resolve))
    reader.start()
    await updated
    return reader.getSnapshot().codex?.weekly.usedPercent
  }

  test('the conversation that was written to last tells', async () => {
    rollout('2026/01/02/rollout-new.jsonl', 10, 2)
    const resumed = rollout('2025/12/30/rollout-old.jsonl', 85, 1)
    rollout('2026/01/02/other.jsonl', 30, 0)
    rollout('2026/01/02/deeper/rollout-hidden.jsonl', 40, 0)
    expect(await read()).toBe(85)
    expect(alerts).toMatchObject([{ tool: 'codex', label: '7d', usedPercent: 85 }])
    appendFileSync(resumed, line({ primary: limit(20) }))
    expect(await read()).toBe(20)
  })

  test('old conversations and missing ones tell nothing, and it is asked again every minute', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    const reader = new UsageTracker(
      () => sessions,
      () => settings,
    )
    onTestFinished(() => reader.stop())
    const updates = vi.fn()
    reader.on('update', updates)
    rollout('2026/01/02/rollout-old.jsonl', 10, 8)
    reader.start()
    await new Promise(resolve => setTimeout(resolve, 100))
    expect(updates).not.toHaveBeenCalled()
    rollout('2026/01/02/rollout-new.jsonl', 20, 6)
    vi.advanceTimersByTime(60_000)
    await eventually(() => expect(updates).toHaveBeenCalledOnce())
  })
})
