import type { RemoteTarget, TmuxReference } from '../../../shared/records/workspaces'
import { isValidRemoteHost, remoteHostLabel } from '../../../shared/remote/host-name'
import {
  isValidTmuxName,
  REMOTE_TMUX_SOCKET,
  type RemoteTmuxListing,
  remoteTmuxSessionFor,
} from '../../../shared/remote/tmux'
import { runDetached } from '../../login-shell/detached-shell'
import { shellWord } from '../../login-shell/login-shell'
import { startProgram } from '../../programs/start-program'
import { newSentinel, scriptArguments } from '../ssh/host-script'
import { LOGIN_REFUSED } from '../ssh/kept-connections'
import { endScript } from './session-script'

const LIST_TIMEOUT_MS = 12_000
const LIST_CONNECT_SECONDS = 8
const END_CONNECT_SECONDS = 5
const LIST_BYTES = 256 * 1024
const FORMAT = '#{session_name}\t#{session_attached}\t#{session_created}'

/** The tmux sessions that run on a host, without those that are held. */
export async function listTmuxSessions(
  ssh: string,
  host: string,
  held: readonly TmuxReference[],
): Promise<RemoteTmuxListing> {
  if (!isValidRemoteHost(host)) return { sessions: [], error: 'Not a valid ssh host' }
  const sentinel = newSentinel('TMUX')
  // Without "-u", some hosts' tmux shows the tabs as other signs.
  const list = (tmux: string, socket: string) => `${tmux} ls -F '${socket}\t${FORMAT}' 2>/dev/null`
  const script = `printf '%s\\n' ${sentinel}; ${list(`tmux -u -L ${REMOTE_TMUX_SOCKET}`, 'orvane')}; ${list('tmux -u', 'default')}; exit 0`
  const limits = { timeoutMs: LIST_TIMEOUT_MS, maxOutputBytes: LIST_BYTES }
  const run = await runDetached(ssh, scriptArguments(host, script, LIST_CONNECT_SECONDS), limits).catch(
    () => null,
  )
  if (!run) return { sessions: [], error: `Could not run ssh to ${host}` }

  const [, answer] = Buffer.concat(run.stdout).toString().split(`${sentinel}\n`)
  if (run.status !== 0 || answer === undefined) {
    return { sessions: [], error: `Could not reach ${host} (ssh ended with ${run.status ?? 'a signal'})` }
  }
  const isHeld = (socket: string, name: string) =>
    held.some(one => one.socket === socket && one.name === name)
  const sessions = answer.split('\n').flatMap(line => {
    const [socket, name, attached, created] = line.split('\t')
    if ((socket !== 'orvane' && socket !== 'default') || !isValidTmuxName(name) || isHeld(socket, name))
      return []
    return [{ socket, name, attached: Number(attached) || 0, created: Number(created) || 0 }] as const
  })
  return { sessions: [...sessions] }
}

/** The sessions of one host that could not be ended there. */
export interface LeftRunning {
  host: string
  names: string[]
  /** Where the host lets only the person in: what ends the sessions, for them to run. */
  command?: string
}

interface HostEnds {
  running: number
  left: { name: string; tmux: string }[]
  isLoginRefused: boolean
}

/** Ends sessions on their hosts once they are closed here, and tells which go on there. */
export class RemoteEnds {
  /** By host, how many are being ended, and those that couldn't be. */
  private readonly hosts = new Map<string, HostEnds>()

  constructor(
    private readonly ssh: string,
    private readonly onLeft: (left: LeftRunning) => void,
  ) {}

  /** One that never ran there isn't missed. */
  end(sessionId: string, name: string, target: RemoteTarget, hasRun: boolean): void {
    const { host } = target
    const script = endScript(target, sessionId)
    if (!isValidRemoteHost(host) || script === null) return
    const ends = this.hosts.get(host) ?? { running: 0, left: [], isLoginRefused: false }
    this.hosts.set(host, ends)
    ends.running++
    let said = ''
    const ended = (isLeft: boolean) => {
      if (isLeft && (hasRun || target.tmux))
        ends.left.push({ name, tmux: remoteTmuxSessionFor(target, sessionId).name })
      ends.isLoginRefused ||= LOGIN_REFUSED.test(said)
      if (--ends.running > 0) return
      this.hosts.delete(host)
      if (ends.left.length === 0) return
      this.onLeft({
        host: remoteHostLabel(host),
        names: ends.left.map(({ name }) => name),
        ...(ends.isLoginRefused && { command: endCommand(host, ends.left) }),
      })
    }
    const args = scriptArguments(host, script, END_CONNECT_SECONDS)
    // It may outlive Orvane.
    const hear = (piece: Buffer) => {
      said += piece
    }
    startProgram({ program: this.ssh, args, isDetached: true }, { stderr: hear })
      .then(program => program.ended)
      .then(
        ({ status }) => ended(status !== 0),
        () => ended(true),
      )
  }
}

/** What a person types to end sessions on a host that asks them for a password. */
function endCommand(host: string, sessions: readonly { tmux: string }[]): string {
  const ends = sessions.map(({ tmux }) => `tmux -L ${REMOTE_TMUX_SOCKET} kill-session -t ${tmux}`).join('; ')
  return `ssh -t ${host} ${sessions.length > 1 ? shellWord(ends) : ends}`
}
