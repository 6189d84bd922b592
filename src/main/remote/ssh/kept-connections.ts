import { existsSync } from 'node:fs'
import { ownFolder } from '../../../platform/own-folder'
import { runWithLimits } from '../../programs/limited-run'
import { scriptArguments } from './host-script'

const CONNECT_TIMEOUT_SECONDS = 5
const KEPT_SECONDS = 120
const DROP_MS = 5000
/** What ssh ends with then. */
const CONNECTION_FAILED = 255
/** Many servers shut out whoever fails to log in again and again, and the person with them. */
const LOGIN_REST_MS = 5 * 60_000
/** What ssh says when only the person themselves can get in. */
export const LOGIN_REFUSED = /Permission denied|Too many authentication failures|Host key verification failed/

export type HostAnswer =
  | { ok: true; output: Buffer }
  /** "login": the host doesn't let Orvane in without the person. "lost": it doesn't answer at all. */
  | { ok: false; why: 'time' | 'lost' | 'login' | 'failed' }

/** Runs scripts on hosts over connections that are kept for the next ones. */
export class KeptConnections {
  private folder: string | undefined
  /** By host, until when no login is tried. */
  private readonly resting = new Map<string, number>()
  /** The hosts that don't run what they are asked, which the log knows. */
  private readonly failing = new Set<string>()

  constructor(private readonly ssh: string) {}

  async run(
    host: string,
    script: string,
    limits: { timeoutMs: number; maxOutputBytes: number },
  ): Promise<HostAnswer> {
    if (Date.now() < (this.resting.get(host) ?? 0)) return { ok: false, why: 'login' }
    const args = scriptArguments(host, script, CONNECT_TIMEOUT_SECONDS, [
      'ControlMaster=auto',
      `ControlPath=${this.controlPath()}`,
      `ControlPersist=${KEPT_SECONDS}`,
      'ServerAliveInterval=15',
    ])
    const run = await runWithLimits({ program: this.ssh, args }, limits).catch(error => {
      this.noteFailure(host, error)
      return null
    })
    if (!run) return { ok: false, why: 'failed' }
    if (run.status === 0) {
      this.failing.delete(host)
      return { ok: true, output: Buffer.concat(run.stdout) }
    }
    if (run.stoppedBy === 'time') {
      if (run.stdout.length > 0) return { ok: false, why: 'time' }
      // What is kept is dead: the next run dials anew.
      this.drop([host])
      return { ok: false, why: 'lost' }
    }
    const said = Buffer.concat(run.stderr).toString().trim()
    if (run.status !== CONNECTION_FAILED) {
      this.noteFailure(host, said || `ssh ended with ${run.status}`)
      return { ok: false, why: 'failed' }
    }
    if (!LOGIN_REFUSED.test(said)) return { ok: false, why: 'lost' }
    console.warn(`[remote] ${host} lets in nobody but the person, so chats can’t follow its agents:`, said)
    this.resting.set(host, Date.now() + LOGIN_REST_MS)
    return { ok: false, why: 'login' }
  }

  /** The person has got in, so others may try again. */
  noteLogin(host: string): void {
    this.resting.delete(host)
  }

  private noteFailure(host: string, why: unknown): void {
    if (this.failing.has(host)) return
    this.failing.add(host)
    console.error(`[remote] ${host} doesn’t run what Orvane asks of it:`, why)
  }

  /** Lets kept connections go. */
  drop(hosts: Iterable<string>): void {
    for (const host of new Set(hosts)) {
      const args = ['-O', 'exit', '-o', `ControlPath=${this.controlPath()}`, host]
      // Without one that is kept, it fails.
      runWithLimits({ program: this.ssh, args }, { timeoutMs: DROP_MS, maxOutputBytes: 4096 }).catch(() => {})
    }
  }

  private controlPath(): string {
    // Systems delete there what nobody touched for days.
    if (!this.folder || !existsSync(this.folder))
      this.folder = ownFolder(`/tmp/orvane-ssh-${process.getuid?.()}`)
    return `${this.folder}/%C`
  }
}
