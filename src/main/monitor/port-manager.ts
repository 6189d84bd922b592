import type { ListeningPort } from '../../shared/listening-port'
import { readOpenFiles } from '../agent-programs/processes/open-files'
import { isAlive } from '../agent-programs/processes/process-table'
import { LinuxListeners, type Listener, readListenersFromLsof } from './listeners'

const POLL_INTERVAL_MS = 30_000
/** A process that was asked to end has this long for it. */
const ENDING_MS = 3000
const LOOK_MS = 50
/** For how long somebody waits for a listing. */
const PATIENCE_MS = 10_000

interface PortManagerDependencies {
  /** Whether ports are watched in the background: the person wants that, and sees them. */
  isEnabled(): boolean
  publish(ports: ListeningPort[]): void
  readListeners?(): Promise<Listener[]>
  endingMs?: number
  patienceMs?: number
}

/** Watches which processes listen on local ports. */
export class PortManager {
  private interval: NodeJS.Timeout | undefined
  private readonly cwdByPid = new Map<number, string>()
  private running: Promise<ListeningPort[]> | undefined
  private next: Promise<ListeningPort[]> | undefined
  private readonly readListeners: () => Promise<Listener[]>

  constructor(private readonly deps: PortManagerDependencies) {
    this.readListeners =
      deps.readListeners ?? (process.platform === 'linux' ? new LinuxListeners().read : readListenersFromLsof)
  }

  start(): void {
    void this.checkPorts()
    this.interval = setInterval(() => {
      // A listing that hangs is not joined by others.
      if (!this.running && this.deps.isEnabled()) void this.checkPorts()
    }, POLL_INTERVAL_MS)
  }

  stop(): void {
    clearInterval(this.interval)
  }

  /** Publishes who listens now, and answers it. One listing runs at a time; it never fails. */
  checkPorts(): Promise<ListeningPort[]> {
    // What runs already may have looked before the change that somebody wants to see.
    if (this.running) this.next ??= this.running.then(() => this.checkNow())
    return this.next ?? this.checkNow()
  }

  async refresh(): Promise<void> {
    await this.soon(this.checkPorts())
  }

  /**
   * Asks a process to end, provided that it still listens: its number may be another one's by now. Answers whether it has
   * ended.
   */
  async killProcess(pid: number): Promise<boolean> {
    const ports = await this.soon(this.checkPorts())
    if (!ports?.some(port => port.pid === pid)) return false
    try {
      process.kill(pid)
    } catch (error) {
      console.error(`Failed to kill process ${pid}:`, error)
      return false
    }
    const deadline = Date.now() + (this.deps.endingMs ?? ENDING_MS)
    while (isAlive(pid) && Date.now() < deadline) await new Promise(resolve => setTimeout(resolve, LOOK_MS))
    void this.checkPorts()
    return !isAlive(pid)
  }

  /** Undefined when it takes too long. */
  private soon<Answer>(work: Promise<Answer>): Promise<Answer | undefined> {
    let timer: NodeJS.Timeout | undefined
    const tooLate = new Promise<undefined>(resolve => {
      timer = setTimeout(() => resolve(undefined), this.deps.patienceMs ?? PATIENCE_MS)
    })
    return Promise.race([work, tooLate]).finally(() => clearTimeout(timer))
  }

  private checkNow(): Promise<ListeningPort[]> {
    this.next = undefined
    this.running = this.list().finally(() => {
      this.running = undefined
    })
    return this.running
  }

  private async list(): Promise<ListeningPort[]> {
    let ports: ListeningPort[] = []
    try {
      ports = await this.withFolders(await this.readListeners())
    } catch (error) {
      console.error('lsof error:', error)
    }
    this.deps.publish(ports)
    return ports
  }

  private async withFolders(listeners: readonly Listener[]): Promise<ListeningPort[]> {
    // Who listens on both kinds of addresses is listed twice.
    const distinct = new Map(listeners.map(listener => [`${listener.port} ${listener.pid}`, listener]))
    const ports: ListeningPort[] = []
    for (const listener of distinct.values()) {
      const cwd = this.cwdByPid.get(listener.pid) ?? (await readOpenFiles(listener.pid)).cwd ?? ''
      this.cwdByPid.set(listener.pid, cwd)
      ports.push({ ...listener, cwd })
    }
    const listening = new Set(ports.map(({ pid }) => pid))
    for (const pid of this.cwdByPid.keys()) if (!listening.has(pid)) this.cwdByPid.delete(pid)
    return ports.sort((one, other) => one.port - other.port)
  }
}
