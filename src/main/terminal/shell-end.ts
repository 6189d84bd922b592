/*
 * Writes a dim line into a terminal whose shell has ended, with the cause and the key that goes
 * on. Event listeners keep the latest notice of each terminal, so that a clear can print it again,
 * until a new shell starts or the app ends the terminal. The key hint can be stripped from output
 * for other viewers, which works only while the pattern and the notice texts agree.
 */
import { constants } from 'node:os'
import { isFolderInTime } from '../disk/paths'
import type { TerminalMirror } from './mirror/terminal-mirror'
import type { ProgramExit } from './terminal-event-bus'
import type { TerminalManager } from './terminal-manager'

/** Says in each terminal whose shell has ended that it did, and how to go on; also after the terminal was cleared. */
export function announceShellEnds(
  host: Pick<TerminalManager, 'events' | 'print'>,
  mirror: Pick<TerminalMirror, 'leaveProgram'>,
  isSession: (id: string) => boolean = () => true,
): void {
  const notices = new Map<string, string>()
  host.events.on('exited', async (id, exit) => {
    if (exit.by === 'app') return notices.delete(id)
    const notice = await shellEndNotice(exit, isSession(id))
    notices.set(id, notice)
    // What leaves the program's screen comes first and in the same print, so that the notice lands
    // below it.
    host.print(id, `${await mirror.leaveProgram(id)}${notice}`)
  })
  host.events.on('created', id => notices.delete(id))
  host.events.on('cleared', id => host.print(id, notices.get(id) ?? ''))
}

export const silentFolderNotice = (folder: string) => notice(`The folder ${folder} does not answer`)

async function shellEndNotice(
  { exitCode, signal, folder, host }: ProgramExit,
  isSession: boolean,
): Promise<string> {
  // Only a definite `false` counts as not found; with any other answer the notice tells how the
  // shell ended.
  if (folder && (await isFolderInTime(folder)) === false) {
    const orChoose = isSession ? ', or Ctrl+O to find it' : ''
    return notice(`The folder ${folder} was not found · Press Enter to try again${orChoose}`)
  }
  const ended = signal
    ? `was ended by ${signalName(signal)}`
    : `ended${exitCode === 0 ? '' : ` with status ${exitCode}`}`
  return host
    ? notice(`The session on ${host} ${ended} · Press Enter to connect again`)
    : notice(`The shell ${ended} · Press Enter to start a new one`)
}

/**
 * The lookahead leaves the closing dashes in place: "── The shell ended · Press Enter to start a
 * new one ──" becomes "── The shell ended ──". A new wording in shellEndNotice has to be added
 * here too.
 */
const WAY_ON =
  / · Press Enter to (?:try again(?:, or Ctrl\+O to find it)?|connect again|start a new one)(?= ──)/g

/** For whoever sees the terminal, but can't press a key in one whose shell has ended. */
export const withoutWayOn = (output: string) => output.replace(WAY_ON, '')

const notice = (text: string) => `\x1b[2m── ${text} ──\x1b[0m\r\n`

function signalName(signal: number): string {
  // Where two names share a number, the first one listed is taken.
  const [name] = Object.entries(constants.signals).find(([, number]) => number === signal) ?? []
  return name ?? `signal ${signal}`
}
