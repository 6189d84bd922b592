import { homedir } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import type { RemoteTarget } from '../../../shared/records/workspaces'
import type { RemoteConnectionInfo, RemoteConnectionState } from '../../../shared/remote/connection'
import { isValidRemoteHost, remoteHostLabel } from '../../../shared/remote/host-name'
import { type AgentProcessRow, readAgentProcesses } from '../../agent-programs/processes/process-table'
import { shellWord } from '../../login-shell/login-shell'
import { hostCommand } from '../ssh/host-script'
import { KEEPALIVE_COUNT, KEEPALIVE_SECONDS, Launchers } from './launcher'
import { sessionScript } from './session-script'
import { MarkerReader, type StateMarker } from './state-markers'

/** ssh has given up on a connection that was silent for so long. */
export const STALE_AFTER_MS = KEEPALIVE_SECONDS * KEEPALIVE_COUNT * 1000
const STALE_RETRY_COOLDOWN_MS = 5000
/** A login costs a processor more than this. Many at the same moment keep all of them busy, and the terminals waiting. */
const RETRY_SPACING_MS = 100
/** An ssh that was interrupted ends within this time, and the launcher says so. */
const STALE_CONFIRM_MS = 3000

/** After so long without output, the next one is a word of its own. */
const PAUSE_MS = 1000
/** A connection that goes on after a silence has shown it by then. */
const OUTLIVED_MS = 4000
/** A host that is there has answered something by then. */
const REACH_MS = 8000
const REACH_LOOK_MS = 200

/** Why a connection is to be made now: the machine is back, the connection can't be alive, or the person asks. */
export type RetryReason = 'wake' | 'stale' | 'person'

export interface RemoteProgram {
  file: string
  args: string[]
  cwd: string
  host: string
}

interface Connection {
  /** Where the session runs, and how it would begin anew there. */
  start: RemoteTarget
  startedAt: number
  info: RemoteConnectionInfo
  markers: MarkerReader
  hasStood: boolean
  /** How often the session has begun anew on its host. */
  runs: number
  /** The launcher waits between two tries. */
  isResting: boolean
  /** When the launcher last said something; 0 since it was told to connect anew. */
  launcherSpokeAt: number
  staleRetryAt: number
  /** When it last printed anything, when that began after a pause, and when it had printed before that. */
  printed: { at: number; since: number; before: number }
  /** When the host didn't answer what was typed, which may still arrive; 0 when all did. */
  unheardAt: number
}

interface RemoteSessionsDependencies {
  /** The launchers' own. */
  folder: string
  ssh?: string
  /** The process that a session's terminal runs; null without one. */
  terminalPid(sessionId: string): number | null
  /** When somebody last typed there. */
  typedAt(sessionId: string): number
  /** No info: the terminal is gone. */
  onState(sessionId: string, info: RemoteConnectionInfo | null): void
  /** What part of its usual time a silent host gets. */
  pace?: number
}

/** Starts the launchers of sessions on other machines, and knows how each is connected. */
export class RemoteSessions {
  private readonly connections = new Map<string, Connection>()
  /** By host, when it was last asked something that it answered. */
  private readonly answers = new Map<string, number>()
  /** By session, what it runs below on its host, or did on its last connection: see `ranBelow`. */
  private readonly hostPids = new Map<string, number | null>()
  private readonly launchers: Launchers

  constructor(private readonly deps: RemoteSessionsDependencies) {
    this.launchers = new Launchers(deps.folder, deps.ssh)
  }

  /** Writes a session's launcher. Answers what its terminal is to run. */
  prepare(sessionId: string, target: RemoteTarget): RemoteProgram {
    if (!isValidRemoteHost(target.host)) throw new Error('Not a valid ssh host')
    if (!/^[A-Za-z0-9-]{1,64}$/.test(sessionId)) throw new Error('Not a valid session id')
    this.launchers.write(sessionId, target.host)
    this.writeStart(sessionId, target)
    this.connections.set(sessionId, {
      start: target,
      startedAt: Date.now(),
      info: { state: 'connecting', since: Date.now() },
      markers: new MarkerReader(),
      hasStood: false,
      runs: 0,
      isResting: false,
      launcherSpokeAt: 0,
      staleRetryAt: 0,
      printed: { at: 0, since: 0, before: 0 },
      unheardAt: 0,
    })
    this.tell(sessionId)
    return {
      file: '/bin/sh',
      args: [this.launchers.pathOf(sessionId)],
      cwd: homedir(),
      host: remoteHostLabel(target.host),
    }
  }

  /** What a shell runs to become the session's launcher. One that runs already is left as it is. */
  launchCommand(sessionId: string, target: RemoteTarget): string {
    if (!this.connections.has(sessionId)) this.prepare(sessionId, target)
    return `exec /bin/sh ${shellWord(this.launchers.pathOf(sessionId))}`
  }

  /** Should the session have to begin anew on its host, it does so as this target says. */
  changeStart(sessionId: string, target: RemoteTarget): void {
    const connection = this.connections.get(sessionId)
    if (!connection) return
    connection.start = target
    try {
      this.writeStart(sessionId, target)
    } catch (error) {
      console.error('[remote] The next start of a session can’t be prepared:', error)
    }
  }

  /** Hears all that a terminal prints. */
  noteOutput(sessionId: string, data: string): void {
    const connection = this.connections.get(sessionId)
    if (!connection) return
    for (const marker of connection.markers.read(data)) this.noteMarker(sessionId, connection, marker)
    const { printed } = connection
    const now = Date.now()
    if (now - printed.at > PAUSE_MS) Object.assign(printed, { since: now, before: printed.at })
    printed.at = now
  }

  /** The host has answered over another connection, perhaps after a silence. */
  noteAnswer(host: string, askedAt: number, silentSince: number): void {
    this.answers.set(host, askedAt)
    if (silentSince === 0) return
    const backAt = Date.now()
    // Connections that have outlived the silence show it by then. The others would notice for themselves much later.
    const isSilent = ({ start, printed }: Connection) =>
      start.host === host && printed.at < Math.max(silentSince, backAt)
    const { pace = 1 } = this.deps
    setTimeout(() => void this.retryAll('stale', isSilent), OUTLIVED_MS * pace).unref()
  }

  /** Whether what was just typed reaches its host, as far as can be told. */
  async reachesHost(sessionId: string): Promise<boolean> {
    const askedAt = Date.now()
    const { pace = 1 } = this.deps
    while (Date.now() - askedAt < REACH_MS * pace) {
      const connection = this.connections.get(sessionId)
      if (!connection) return true
      if (connection.info.state !== 'connected') return false
      const answeredAt = this.answers.get(connection.start.host)
      // Where the person has to log in, nothing else is asked of the host.
      if (answeredAt === undefined || Math.max(answeredAt, connection.printed.at) >= askedAt) return true
      await sleep(REACH_LOOK_MS)
    }
    const connection = this.connections.get(sessionId)
    if (connection) connection.unheardAt = Date.now()
    return false
  }

  noteExited(sessionId: string): void {
    if (this.connections.delete(sessionId)) this.deps.onState(sessionId, null)
  }

  get isAnyConnected(): boolean {
    return [...this.connections.values()].some(({ info }) => info.state === 'connected')
  }

  state(sessionId: string): RemoteConnectionState | undefined {
    return this.connections.get(sessionId)?.info.state
  }

  /** The process on the host that a session without tmux runs below; its last one, once the terminal has ended. */
  hostPid(sessionId: string): number | null {
    return this.ranBelow(sessionId) || null
  }

  /** Whether the session has ever begun on its host. */
  hasRun(sessionId: string): boolean {
    return this.ranBelow(sessionId) !== null
  }

  /** Tells what runs there from what ran before the session had to begin anew; null without a terminal. */
  runOf(sessionId: string): string | null {
    const connection = this.connections.get(sessionId)
    return connection ? `${connection.startedAt} ${connection.runs}` : null
  }

  /** When the session last had to begin anew on its host; 0 if it never had to. */
  restartedAt(sessionId: string): number {
    return this.connections.get(sessionId)?.info.restartedAt ?? 0
  }

  /** When the host last printed something there. */
  printedAt(sessionId: string): number {
    return this.connections.get(sessionId)?.printed.at ?? 0
  }

  /** By session. */
  infos(): Record<string, RemoteConnectionInfo> {
    return Object.fromEntries([...this.connections].map(([id, { info }]) => [id, info]))
  }

  /** Why nothing may be typed for the host now; null when it may. */
  inputRefusal(sessionId: string): string | null {
    const { info, unheardAt, printed } = this.connections.get(sessionId) ?? NOT_STARTED
    if (info.state !== 'connected') return INPUT_REFUSALS[info.state]
    // What was typed last would become one text with the next.
    return printed.at < unheardAt ? INPUT_REFUSALS.silent : null
  }

  /** Connects now in place of waiting on. Answers whether it does. */
  async retry(
    sessionId: string,
    reason: RetryReason,
    readProcesses: () => Promise<AgentProcessRow[] | null> = readAgentProcesses,
  ): Promise<boolean> {
    const connection = this.connections.get(sessionId)
    if (connection?.info.state === 'connected') {
      return reason === 'stale' && this.replace(sessionId, connection, readProcesses)
    }
    // A try that runs may have come as far as a question for a password.
    if (!connection?.isResting || !this.launchers.endWait(sessionId)) return false
    this.change(sessionId, connection, { ...connection.info, retryAt: Date.now() })
    return true
  }

  /** One after the other, with one look at the processes for all of them. */
  async retryAll(
    reason: RetryReason,
    isMeant: (connection: Connection) => boolean = () => true,
  ): Promise<void> {
    let processes: ReturnType<typeof readAgentProcesses> | undefined
    const readProcesses = () => {
      processes ??= readAgentProcesses()
      return processes
    }
    for (const id of [...this.connections.keys()]) {
      const connection = this.connections.get(id)
      if (!connection || !isMeant(connection)) continue
      const isRetried = await this.retry(id, reason, readProcesses)
      await sleep(isRetried ? RETRY_SPACING_MS : 0)
    }
  }

  /** After a long sleep no connection is alive, though ssh hasn't noticed. */
  woke(sleptMs: number): void {
    void this.retryAll(sleptMs >= STALE_AFTER_MS ? 'stale' : 'wake')
  }

  /** The session was closed for good. */
  forget(sessionId: string): void {
    this.launchers.forget(sessionId)
    this.hostPids.delete(sessionId)
    this.noteExited(sessionId)
  }

  private ranBelow(sessionId: string): number | null {
    const known = this.hostPids.get(sessionId)
    if (known !== undefined) return known
    const before = this.launchers.ranBelow(sessionId)
    this.hostPids.set(sessionId, before)
    return before
  }

  private noteMarker(sessionId: string, connection: Connection, marker: StateMarker): void {
    const now = Date.now()
    const { info, hasStood } = connection
    const { state } = marker
    if (state === 'fresh') {
      connection.runs++
      // The first one only says that the session is new.
      const endedWithLine = Boolean(this.ranBelow(sessionId))
      if (hasStood) this.change(sessionId, connection, { ...info, restartedAt: now, endedWithLine })
      return
    }
    const retryIn = state === 'waiting' ? marker.retryIn : undefined
    // After a stale retry, the state is ahead of the launcher's word.
    const wasUp = info.state === 'connected' || (info.state === 'waiting' && connection.launcherSpokeAt === 0)
    connection.launcherSpokeAt = now
    connection.hasStood ||= state === 'connected'
    connection.isResting = state === 'waiting' && Boolean(retryIn)
    if (state === 'connected') {
      this.launchers.hostAnswered(sessionId)
      const { hostPid = 0 } = marker
      if (hostPid !== this.ranBelow(sessionId)) {
        this.hostPids.set(sessionId, hostPid)
        this.launchers.noteRun(sessionId, hostPid)
        this.changeStart(sessionId, connection.start)
      }
    }

    const next = nextState(info.state, state, hasStood)
    const losesKeys =
      wasUp && next === 'waiting' && this.deps.typedAt(sessionId) > hostPrintedAt(connection, now)
    const { retryAt: _, ...rest } = info
    const retryAt = retryIn === undefined ? info.retryAt : now + retryIn * 1000
    this.change(sessionId, connection, {
      ...rest,
      state: next,
      since: next === info.state ? info.since : now,
      ...(next !== 'connected' && retryAt !== undefined && { retryAt }),
      ...(losesKeys && { keysLostAt: now }),
    })
  }

  /** Ends an ssh that doesn't know yet that its connection is dead. */
  private async replace(
    sessionId: string,
    connection: Connection,
    readProcesses: () => Promise<AgentProcessRow[] | null>,
  ): Promise<boolean> {
    if (Date.now() - connection.staleRetryAt < STALE_RETRY_COOLDOWN_MS) return false
    // All that runs there would end. Where the line has only paused, ssh goes on.
    if (this.hostPid(sessionId) !== null) return false
    const { info } = connection
    const rows = await readProcesses()
    const launcher = this.deps.terminalPid(sessionId)
    // Looked up only now: a new ssh may have begun meanwhile, and the old one's number may be another's.
    const ssh = this.launchers.sshOf(sessionId)
    const isSame = this.connections.get(sessionId) === connection && connection.info === info
    const pids = rows && launcher !== null && isSame ? sshTree(rows, launcher, ssh) : []
    if (pids.length === 0) return false

    this.launchers.endWait(sessionId)
    const now = Date.now()
    Object.assign(connection, { staleRetryAt: now, launcherSpokeAt: 0, isResting: false })
    // Whatever is typed from now on would be lost.
    this.change(sessionId, connection, { ...info, state: 'waiting', since: now, retryAt: now })
    for (const pid of pids) interrupt(pid)
    setTimeout(() => {
      const isCurrent = this.connections.get(sessionId) === connection && connection.staleRetryAt === now
      if (isCurrent && connection.launcherSpokeAt === 0) this.change(sessionId, connection, info)
    }, STALE_CONFIRM_MS).unref()
    return true
  }

  private change(sessionId: string, connection: Connection, info: RemoteConnectionInfo): void {
    const before = connection.info
    connection.info = info
    const isNews = (['state', 'since', 'retryAt', 'restartedAt', 'keysLostAt'] as const).some(
      key => info[key] !== before[key],
    )
    if (isNews) this.tell(sessionId)
  }

  private tell(sessionId: string): void {
    this.deps.onState(sessionId, this.connections.get(sessionId)?.info ?? null)
  }

  private writeStart(sessionId: string, target: RemoteTarget): void {
    const script = sessionScript(target, sessionId, this.hostPid(sessionId))
    this.launchers.runOnHost(sessionId, hostCommand(script))
  }
}

const NOT_STARTED = { info: { state: 'connecting' }, unheardAt: 0, printed: { at: 0 } } as const

const INPUT_REFUSALS = {
  waiting:
    'The connection to the host dropped; Orvane is reconnecting. The session keeps running there — try again once it is back.',
  failing: 'Orvane cannot reach the host (ssh fails to connect). Check the host in the terminal.',
  connecting: 'The session is still connecting to its host.',
  silent: 'The host does not answer, and what was typed last may still arrive there. Try again once it does.',
}

/** When the host itself last printed something. ssh may just have had a last word. */
function hostPrintedAt({ printed }: Connection, now: number): number {
  return now - printed.since < PAUSE_MS ? printed.before : printed.at
}

function nextState(
  current: RemoteConnectionState,
  heard: 'connecting' | 'connected' | 'waiting',
  hasStood: boolean,
): RemoteConnectionState {
  if (heard === 'connected') return 'connected'
  if (heard === 'waiting') return hasStood ? 'waiting' : 'failing'
  return current === 'connected' ? 'connecting' : current
}

/** ssh and what it started, such as a proxy command; nothing unless the launcher has started it. */
export function sshTree(rows: readonly AgentProcessRow[], launcher: number, ssh: number): number[] {
  if (!rows.some(({ pid, ppid }) => pid === ssh && ppid === launcher)) return []
  const found = new Set([ssh])
  // A set goes on with what is added on the way.
  for (const parent of found) for (const { pid, ppid } of rows) if (ppid === parent) found.add(pid)
  return [...found]
}

function interrupt(pid: number): void {
  try {
    process.kill(pid, 'SIGINT')
  } catch {
    // It has ended by itself.
  }
}
