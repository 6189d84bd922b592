import { setTimeout as sleep } from 'node:timers/promises'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import { type InputBoxes, readerIn, readPromptBox } from './reader'

export const PTY_START_TIMEOUT_MS = 15_000
const STARTUP_MIN_MS = 1500
/** A program without output for so long has started. */
const STARTUP_QUIET_MS = 2000
const STARTUP_TIMEOUT_MS = 60_000
const POLL_MS = 200

interface TerminalStartsDependencies {
  terminals: Pick<TerminalManager, 'events' | 'hasTerminal' | 'hasChildProcess' | 'foregroundAgent'>
  mirror: InputBoxes &
    Pick<TerminalMirror, 'flush' | 'hasExited' | 'lastOutputAt' | 'showsBusy' | 'showsAwaitingInput'>
}

/** The main window starts the terminals of new sessions. Whoever wants to type there waits for them here. */
export class TerminalStarts {
  constructor(private readonly deps: TerminalStartsDependencies) {}

  /** Whether the session has a terminal before the time is up. */
  waitForPty(sessionId: string, timeoutMs: number): Promise<boolean> {
    const { terminals } = this.deps
    return new Promise(resolve => {
      const finish = () => {
        clearTimeout(timer)
        terminals.events.off('created', created)
        resolve(terminals.hasTerminal(sessionId))
      }
      const created = (id: string) => {
        if (id === sessionId) finish()
      }
      const timer = setTimeout(finish, timeoutMs)
      terminals.events.on('created', created)
      if (terminals.hasTerminal(sessionId)) finish()
    })
  }

  /** Whether the shell, or the program that it was started with, takes input before a minute is over. */
  async waitForStartup(sessionId: string, expectsCommand: boolean): Promise<boolean> {
    const { terminals, mirror } = this.deps
    await sleep(STARTUP_MIN_MS)
    const deadline = Date.now() + STARTUP_TIMEOUT_MS
    let programSeenAt: number | null = expectsCommand ? null : 0
    while (Date.now() < deadline && terminals.hasTerminal(sessionId) && !mirror.hasExited(sessionId)) {
      if (expectsCommand) {
        const hasProgram = await terminals.hasChildProcess(sessionId)
        programSeenAt = hasProgram ? (programSeenAt ?? Date.now()) : null
      }
      if (programSeenAt !== null) {
        await mirror.flush(sessionId)
        const quietSince = Math.max(mirror.lastOutputAt(sessionId), programSeenAt)
        const isQuiet = Date.now() - quietSince >= STARTUP_QUIET_MS && !mirror.showsBusy(sessionId)
        if (isQuiet && (await this.takesInput(sessionId, expectsCommand))) return true
      }
      await sleep(POLL_MS)
    }
    return false
  }

  /** An agent that has drawn neither its input box nor a question yet is quiet because it still loads. */
  private async takesInput(sessionId: string, expectsCommand: boolean): Promise<boolean> {
    const { terminals, mirror } = this.deps
    const reader = readerIn(await terminals.foregroundAgent(sessionId))
    // The shell may have children that it started by itself.
    if (reader === 'shell') return !expectsCommand
    if (reader === null) return true
    return readPromptBox(mirror, sessionId, reader) !== null || mirror.showsAwaitingInput(sessionId)
  }
}
