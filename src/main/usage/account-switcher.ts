import type { AppUsageWindow, OstrelAccount, OstrelAccountList } from '../../shared/usage'
import { asRecord, isRecord, type JsonRecord, parseRecord, textOf } from '../disk/json-record'
import { runDetachedShell } from '../login-shell/detached-shell'
import { behindProfile, loginShell } from '../login-shell/login-shell'
import { isoTime } from './iso-time'

const OSTREL_CACHE_MS = 60_000
const OSTREL_TIMEOUT_MS = 10_000
const OSTREL_MAX_BYTES = 1024 * 1024
/** So much of an e-mail address's name can be read over the person's shoulder. */
const EMAIL_NAME_SHOWN = 2

/** Asks the account switcher, which people install by themselves; fails with the code 127 without one. */
export function runOstrelInLoginShell(
  shell = loginShell(),
  timeoutMs = OSTREL_TIMEOUT_MS,
  subcommand = 'list',
): () => Promise<string> {
  const command = `command -v oxsw >/dev/null 2>&1 || exit 127; exec oxsw ${subcommand} --json`
  return async () => {
    const limits = { timeoutMs, maxOutputBytes: OSTREL_MAX_BYTES }
    const { stdout, status, stoppedBy } = await runDetachedShell(
      '/bin/sh',
      behindProfile(shell, command),
      limits,
    )
    if (status === 0) return stdout
    const message = `oxsw ended with ${stoppedBy ? `its limit of ${stoppedBy}` : `status ${status}`}`
    throw Object.assign(new Error(message), { code: status })
  }
}

/** Null for an answer of another kind than expected. */
export function parseOstrelList(stdout: string, readAt: number): OstrelAccountList | null {
  const answer = parseRecord(stdout)
  if (answer?.['schemaVersion'] !== 1 || 'error' in answer || !Array.isArray(answer['accounts'])) return null
  const codex = readCodex(asRecord(asRecord(answer['otherAgents'])['codex']))
  return { accounts: answer['accounts'].map(asRecord).flatMap(readAccount), ...(codex && { codex }), readAt }
}

function readAccount(account: JsonRecord): OstrelAccount[] {
  const { email, alias, active, usageStatus, usage, lastGoodUsage } = account
  if (typeof email !== 'string') return []
  const figures = isRecord(usage) ? usage : asRecord(lastGoodUsage)
  const fiveHour = readWindow(figures['fiveHour'], 'pct')
  const sevenDay = readWindow(figures['sevenDay'], 'pct')
  const { projectedExhaustionAt, willLastToReset } = asRecord(figures['sevenDay'])
  const exhaustion = readTime(projectedExhaustionAt)
  const age = [account['usageAgeSeconds'], account['lastGoodAgeSeconds']].find(age => typeof age === 'number')
  return [
    {
      label: textOf(alias).trim() || shortenEmail(email),
      active: active === true,
      status: textOf(usageStatus) || 'unknown',
      ...(fiveHour && { fiveHour }),
      ...(sevenDay && {
        sevenDay: {
          ...sevenDay,
          ...(exhaustion && { projectedExhaustionAt: exhaustion }),
          ...(typeof willLastToReset === 'boolean' && { willLastToReset }),
        },
      }),
      ...(age !== undefined && { ageSeconds: Math.round(age) }),
    },
  ]
}

function readCodex(codex: JsonRecord): OstrelAccountList['codex'] {
  if (codex['status'] !== 'ok') return undefined
  const primary = readWindow(codex['primary'], 'usedPercent')
  const secondary = readWindow(codex['secondary'], 'usedPercent')
  return primary || secondary ? { ...(primary && { primary }), ...(secondary && { secondary }) } : undefined
}

function readWindow(value: unknown, percentName: string): AppUsageWindow | null {
  const window = asRecord(value)
  const usedPercent = window[percentName]
  if (typeof usedPercent !== 'number') return null
  return { usedPercent, resetsAt: readTime(window['resetsAt']) }
}

/** A date in words, or seconds since the epoch. */
function readTime(value: unknown): string | null {
  if (typeof value === 'string') return isoTime(Date.parse(value))
  return typeof value === 'number' && value > 0 ? isoTime(value * 1000) : null
}

export function shortenEmail(email: string): string {
  const at = email.lastIndexOf('@')
  const nameEnd = at > 0 ? at : email.length
  if (nameEnd <= EMAIL_NAME_SHOWN) return email
  return `${email.slice(0, EMAIL_NAME_SHOWN)}…${email.slice(nameEnd)}`
}

/** The accounts of the account switcher, asked for at most once a minute. */
export class OstrelReader {
  private cached: { list: OstrelAccountList | null; at: number } | undefined
  private running: Promise<OstrelAccountList | null> | undefined

  constructor(
    private readonly run: () => Promise<string> = runOstrelInLoginShell(),
    private readonly now: () => number = Date.now,
    private readonly cacheMs = OSTREL_CACHE_MS,
  ) {}

  /** Null when there is no switcher, or no answer from it. */
  async read(): Promise<OstrelAccountList | null> {
    if (this.cached && this.now() - this.cached.at < this.cacheMs) return this.cached.list
    this.running ??= this.ask().finally(() => {
      this.running = undefined
    })
    return this.running
  }

  private async ask(): Promise<OstrelAccountList | null> {
    const list = await this.run().then(
      stdout => parseOstrelList(stdout, this.now()),
      () => null,
    )
    this.cached = { list, at: this.now() }
    return list
  }
}
