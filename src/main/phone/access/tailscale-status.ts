import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { isAbsolute } from 'node:path'
import { asRecord, parseRecord, textOf } from '../../disk/json-record'
import { type CommandFailure, runProgram } from '../../login-shell/run-command'
import { othersCanLogIn } from './other-accounts'

const CACHE_MS = 5 * 60_000
const TIMEOUT_MS = 3000
const MAX_OUTPUT_BYTES = 8 * 1024 * 1024
/** A good reading outlasts so many failed ones. */
const KEEP_ON_MISSES = 3
const COMMAND = 'tailscale'
const CANDIDATES = [
  COMMAND,
  '/Applications/Tailscale.app/Contents/MacOS/Tailscale',
  '/opt/homebrew/bin/tailscale',
  '/usr/local/bin/tailscale',
]

export interface TailscaleInfo {
  found: boolean
  /** The login that this computer belongs to; null also when it belongs to no person, or when anybody could pass for them. */
  owner: string | null
  /** Other people have accounts on it, and nothing tells their connections from the owner's. */
  isShared: boolean
  dnsName: string | null
  /** Of this computer, in Tailscale's network. */
  addresses: readonly string[]
  stopped: boolean
}

/** What the program printed, and how it is called: a Mac that has only the application knows no `tailscale`. */
interface Answer {
  status: string
  command: string
  isShared: boolean
}

/** What Tailscale's own program says about this computer. */
export class TailscaleStatus {
  private cached: { info: TailscaleInfo; at: number } | undefined
  private misses = 0
  private reading: Promise<TailscaleInfo> | undefined
  command = COMMAND

  constructor(
    private readonly ask: () => Promise<Answer | null> = askTailscale,
    private readonly now: () => number = Date.now,
  ) {}

  async read(fresh = false): Promise<TailscaleInfo> {
    if (!fresh && this.cached && this.now() - this.cached.at < CACHE_MS) return this.cached.info
    this.reading ??= this.load().finally(() => {
      this.reading = undefined
    })
    return this.reading
  }

  /** The last reading, null before the first. */
  peek(): TailscaleInfo | null {
    return this.cached?.info ?? null
  }

  private async load(): Promise<TailscaleInfo> {
    const answer = await this.ask()
    if (!answer && this.cached?.info.found && this.misses < KEEP_ON_MISSES) {
      this.misses++
      return this.cached.info
    }
    if (answer) {
      this.misses = 0
      this.command = answer.command
    }
    const info = parseTailscaleStatus(answer?.status ?? null, answer?.isShared)
    this.cached = { info, at: this.now() }
    return info
  }
}

export function parseTailscaleStatus(status: string | null, isShared = false): TailscaleInfo {
  // The numbers of accounts are larger than JavaScript's are exact.
  const record = asRecord(parseRecord((status ?? '').replace(/("UserID"\s*:\s*)(\d+)/g, '$1"$2"')))
  const self = asRecord(record['Self'])
  const isTagged = Array.isArray(self['Tags']) && self['Tags'].length > 0
  const user = asRecord(asRecord(record['User'])[textOf(self['UserID'])])
  const state = textOf(record['BackendState'])
  // Without a network interface, as in containers, it connects other people to every port here. They could send its headers.
  const letsOthersIn = record['TUN'] === false
  return {
    found: Boolean(status),
    owner: isTagged || letsOthersIn || isShared ? null : textOf(user['LoginName']) || null,
    isShared,
    dnsName: textOf(self['DNSName']).replace(/\.$/, '') || null,
    addresses: Array.isArray(self['TailscaleIPs']) ? self['TailscaleIPs'].map(textOf) : [],
    stopped: state !== '' && state !== 'Running',
  }
}

async function askTailscale(): Promise<Answer | null> {
  const { ORVANE_TEST_USERDATA: isTest, ORVANE_PHONE_TAILSCALE_STATUS: standIn } = process.env
  if (isTest && standIn) {
    const status = standIn === 'none' ? '' : await readFile(standIn, 'utf8').catch(() => '')
    return status ? { status, command: COMMAND, isShared: false } : null
  }
  for (const candidate of CANDIDATES) {
    if (isAbsolute(candidate) && !existsSync(candidate)) continue
    const status = await run(candidate)
    if (status) {
      return { status, command: candidate, isShared: !tellsAccounts(status) && (await othersCanLogIn()) }
    }
  }
  return null
}

/**
 * Whether the account behind a connection is known: only Linux tells it, and there, Tailscale's own service connected for everybody
 * before version 1.98.
 */
export function tellsAccounts(status: string, system = process.platform): boolean {
  const [, major, minor] = /^\{\s*"Version"\s*:\s*"(\d+)\.(\d+)/.exec(status) ?? []
  return system === 'linux' && (Number(major) > 1 || (Number(major) === 1 && Number(minor) >= 98))
}

/** A computer that is signed out gives its status together with a failure. */
async function run(program: string): Promise<string | null> {
  // On a Mac, it may be the application itself: without this, it takes commands from terminals only.
  const env = { ...process.env, TAILSCALE_BE_CLI: '1' }
  const options = { env, timeoutMs: TIMEOUT_MS, maxOutputBytes: MAX_OUTPUT_BYTES }
  try {
    return (await runProgram(program, ['status', '--json'], options)).stdout
  } catch (error) {
    const { stdout } = error as Partial<CommandFailure>
    return stdout?.trim().startsWith('{') ? stdout : null
  }
}
