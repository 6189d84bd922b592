import { constants } from 'node:os'
import type { TerminalMirror } from './mirror/terminal-mirror'
import type { TerminalExit } from './terminal-event-bus'
import type { TerminalManager } from './terminal-manager'

/** Says in each terminal whose shell has ended that it did, and how to go on. */
export function announceShellEnds(
  host: Pick<TerminalManager, 'events' | 'print'>,
  mirror: Pick<TerminalMirror, 'leaveProgram'>,
): void {
  host.events.on('exited', async (id, exit) => {
    if (exit.by === 'program') host.print(id, `${await mirror.leaveProgram(id)}${shellEndNotice(exit)}`)
  })
}

export function shellEndNotice({ exitCode, signal }: Extract<TerminalExit, { by: 'program' }>): string {
  const ended = signal
    ? `was ended by ${signalName(signal)}`
    : `ended${exitCode === 0 ? '' : ` with status ${exitCode}`}`
  return `\x1b[2m── The shell ${ended} · Press Enter to start a new one ──\x1b[0m\r\n`
}

function signalName(signal: number): string {
  const [name] = Object.entries(constants.signals).find(([, number]) => number === signal) ?? []
  return name ?? `signal ${signal}`
}
