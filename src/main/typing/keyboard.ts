import { setTimeout as sleep } from 'node:timers/promises'
import { Refusal } from '../refusal'
import type { TerminalManager } from '../terminal/terminal-manager'
import { ESCAPE } from './keys'

/** A program takes Escape and a key that follows sooner as one key. */
const ESCAPE_SETTLE_MS = 600

/** How the sessions on other machines are connected. */
export interface Connections {
  /** Why nothing may be typed there now, as a sentence. */
  inputRefusal?: ((terminalId: string) => string | null) | undefined
  /** Whether what was just typed reaches the session's machine. */
  reachesHost?: ((terminalId: string) => Promise<boolean>) | undefined
  /** What runs in the session's terminal on its machine, whose own processes don't tell; null for this machine. */
  runElsewhere?: ((terminalId: string) => string | null) | undefined
  /** When all that ran there last had to begin anew on its machine; 0 if it never had to. */
  restartedAt?: ((terminalId: string) => number) | undefined
}

/** Presses keys, for those whose turn it is on that terminal. */
export class Keyboard {
  constructor(
    private readonly terminals: Pick<TerminalManager, 'writeInput' | 'escapedAt'>,
    /** What part of its usual waits it takes. */
    private readonly pace = 1,
    private readonly connections: Pick<Connections, 'inputRefusal'> = {},
  ) {}

  /** Presses a key for its own sake. */
  async press(terminalId: string, key: string): Promise<void> {
    if (key !== ESCAPE) await this.settleAfterEscape(terminalId)
    this.write(terminalId, key)
  }

  write(terminalId: string, data: string): void {
    this.checkConnection(terminalId)
    if (!this.terminals.writeInput(terminalId, data)) throw shellExited()
  }

  /** What is typed while a session's machine can't be reached would get lost. */
  checkConnection(terminalId: string): void {
    const refusal = this.connections.inputRefusal?.(terminalId)
    if (refusal) throw new Refusal('remote_disconnected', refusal)
  }

  isConnected(terminalId: string): boolean {
    return !this.connections.inputRefusal?.(terminalId)
  }

  /** Waits until a key is taken for itself again. */
  async settleAfterEscape(terminalId: string): Promise<void> {
    const settleMs = ESCAPE_SETTLE_MS * this.pace
    const rest = () => this.terminals.escapedAt(terminalId) + settleMs - Date.now()
    for (let left = rest(); left > 0; left = rest()) {
      await sleep(Math.min(left, settleMs))
      // The clock was set back since.
      if (left > settleMs) return
    }
  }
}

export function shellExited(): Refusal {
  const message = 'The shell in this session has exited. Close it and open a new one.'
  return new Refusal('exited', message)
}
