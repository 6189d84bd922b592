import { execFile } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { uptime } from 'node:os'

export interface PowerEvents {
  /** Reported on waking, together with resume; `at` is when the machine went to sleep, in milliseconds since the epoch. */
  suspend: [at: number]
  resume: []
  'unlock-screen': []
}

const TICK_MS = 5000
/** A process that is merely kept busy is late by less. */
const SLEPT_MS = 20_000
/** Asking starts two programs each time. */
const TICKS_PER_LOOK = 6

/** Asks the I/O registry of macOS; other systems have none. */
type ReadRegistry = (args: string[]) => Promise<string>

/**
 * Sleep, waking and the person's absence. A machine that slept shows as a gap between two ticks, measured on the
 * time since it started, which setting the clock doesn't change. Only macOS tells of the screen's lock, and when keyboard or
 * mouse were used elsewhere than in our windows.
 */
export class PowerMonitor extends EventEmitter<PowerEvents> {
  private timer: NodeJS.Timeout | undefined
  private lastTick = 0
  private ticks = 0
  private idle = 0
  private locked = false

  constructor(
    private readonly platform: NodeJS.Platform,
    /** When the person last used one of our windows, by `Date.now()`. */
    private readonly windowsUsedAt: () => number,
    private readonly secondsSinceBoot: () => number = uptime,
    private readonly readRegistry: ReadRegistry = ioreg,
  ) {
    super()
  }

  start(): void {
    this.lastTick = this.secondsSinceBoot() * 1000
    this.timer = setInterval(() => this.tick(), TICK_MS).unref()
  }

  stop(): void {
    clearInterval(this.timer)
  }

  /** Seconds since the person last used keyboard or mouse. It counts only while one of our windows is in front. */
  idleSeconds(): number {
    return this.platform === 'darwin' ? this.idle : Math.floor((Date.now() - this.windowsUsedAt()) / 1000)
  }

  /** Acts as if the system had reported the event now. */
  fire(event: keyof PowerEvents): void {
    if (event === 'suspend') this.emit('suspend', Date.now())
    else this.emit(event)
  }

  private tick(): void {
    const now = this.secondsSinceBoot() * 1000
    const gap = now - this.lastTick
    this.lastTick = now
    if (gap > TICK_MS + SLEPT_MS) {
      this.emit('suspend', Date.now() - gap)
      this.emit('resume')
    }
    if (this.platform === 'darwin' && this.ticks++ % TICKS_PER_LOOK === 0) void this.readPresence()
  }

  private async readPresence(): Promise<void> {
    const [input, session] = await Promise.all([
      this.readRegistry(['-c', 'IOHIDSystem', '-r', '-d', '1', '-w', '0']),
      this.readRegistry(['-n', 'Root', '-d', '1', '-w', '0']),
    ])
    this.idle = Math.floor(Number(/"HIDIdleTime" = (\d+)/.exec(input)?.[1] ?? 0) / 1e9)
    const wasLocked = this.locked
    this.locked = session.includes('"CGSSessionScreenIsLocked"=Yes')
    if (wasLocked && !this.locked) this.emit('unlock-screen')
  }
}

/** Empty when it can't be asked: then nobody is known to be away. */
function ioreg(args: string[]): Promise<string> {
  return new Promise(resolve => {
    execFile('/usr/sbin/ioreg', args, { maxBuffer: 16 * 1024 * 1024 }, (error, stdout) =>
      resolve(error ? '' : stdout),
    )
  })
}
