import { setTimeout as sleep } from 'node:timers/promises'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'

const INTERRUPT = '\x03'
/** With the silence after it: agents want to be interrupted twice within a second or so. */
const INTERRUPT_GAP_MS = 150
const INTERRUPTING_MS = 10_000
const SHELL_START_MS = 15_000
/** A shell that has printed nothing for so long stands at its prompt. */
const QUIET_MS = 300
const POLL_MS = 50

interface ShellDependencies {
  terminals: Pick<
    TerminalManager,
    'hasTerminal' | 'attachView' | 'releaseHold' | 'restartShell' | 'writeToTerminal'
  >
  mirror: Pick<TerminalMirror, 'hasExited' | 'lastOutputAt'>
  /** Whether a shell takes what is typed. */
  isShellInFront(terminalId: string): Promise<boolean>
  /** The program that new terminals run. */
  shell(): string
  /** How long a program is interrupted again and again. */
  interruptingMs?: number
}

/** Ends what runs in a terminal, so that a command can be typed there; starts a shell where none is left. */
export async function freeShell(deps: ShellDependencies, terminalId: string, folder: string): Promise<void> {
  const { terminals, mirror, isShellInFront, interruptingMs = INTERRUPTING_MS } = deps
  const isRunning = () => terminals.hasTerminal(terminalId) && !mirror.hasExited(terminalId)
  const isFree = async () =>
    isRunning() &&
    Date.now() - mirror.lastOutputAt(terminalId) >= QUIET_MS &&
    (await isShellInFront(terminalId))

  if (!isRunning()) {
    await startShell(deps, terminalId, folder)
    const hasStarted = async () => mirror.lastOutputAt(terminalId) > 0 && (await isFree())
    if (await holdsWithin(SHELL_START_MS, hasStarted)) return
    throw new Error('The shell of this loop did not start, so no agent was started in it.')
  }
  const deadline = Date.now() + interruptingMs
  while (isRunning() && Date.now() < deadline) {
    terminals.writeToTerminal(terminalId, INTERRUPT)
    // A shell drops what is typed while it still deals with that.
    await sleep(QUIET_MS)
    if (await holdsWithin(INTERRUPT_GAP_MS, isFree)) return
  }
  throw new Error(
    'What runs in this loop did not end when it was interrupted, so it was not restarted. End it in its terminal, then try again.',
  )
}

async function startShell({ terminals, shell }: ShellDependencies, id: string, folder: string) {
  if (terminals.restartShell(id)) return
  // A page that shows the terminal later gives it its size.
  const { attachToken } = await terminals.attachView(id, folder, 80, 24, shell())
  terminals.releaseHold(id, attachToken)
}

async function holdsWithin(milliseconds: number, condition: () => Promise<boolean>): Promise<boolean> {
  const deadline = Date.now() + milliseconds
  do {
    if (await condition()) return true
    await sleep(POLL_MS)
  } while (Date.now() < deadline)
  return false
}
