import { closeSync, constants, openSync, readFileSync } from 'node:fs'
import { type } from 'node:os'
import { type IPty, spawn } from 'node-pty'
import type { TerminalSize } from '../../shared/terminal'
import { loginArguments } from '../agent-programs/shells/shell-choice'
import { spoolFolder } from '../disk/orvane-folder'
import { runWithLimits } from '../programs/limited-run'
import { closingLeftDevices } from './left-devices'
import { installedLocales, withUtf8 } from './locale'

/**
 * What the terminal says of itself that Orvane may have been started in. A shell of ours would take itself to be in
 * that one, and tmux refuses to start there.
 */
const OUTER_TERMINAL = [
  'TMUX',
  'TMUX_PANE',
  'STY',
  'WINDOW',
  'WINDOWID',
  'TERMCAP',
  'OLDPWD',
  'COLUMNS',
  'LINES',
  'VTE_VERSION',
  'KITTY_WINDOW_ID',
  'TERM_PROGRAM_VERSION',
  'TERM_SESSION_ID',
  'ITERM_SESSION_ID',
  'ITERM_PROFILE',
  'LC_TERMINAL',
  'LC_TERMINAL_VERSION',
  // Of the Codex that started Orvane. Whoever sends it would be taken for that one.
  'CODEX_THREAD_ID',
]

interface Program {
  file: string
  args: string[]
  cwd: string
}

export const shellProgram = (shell: string, cwd: string): Program => ({
  file: shell,
  args: loginArguments(shell),
  cwd,
})

/** Starts a program in the terminal of a session. */
export function spawnInTerminal(id: string, program: Program, size: TerminalSize): IPty {
  const env = shellEnvironment(id)
  const { file, args, cwd } = process.platform === 'linux' ? enteringItself(program) : program
  const start = () =>
    spawn(file, args, {
      name: 'xterm-256color',
      cols: size.cols,
      rows: size.rows,
      cwd,
      env,
      encoding: 'utf8',
    }) as IPty & { fd: number }
  const pty = process.platform === 'darwin' ? closingLeftDevices(start) : start()
  keepReadable(pty)
  return pty
}

/**
 * Orvane stands still until the new process runs its program. On a network disk that is gone, it would never get into the
 * folder before that, so it goes there afterwards. On macOS, node-pty does the same.
 */
function enteringItself({ file, args, cwd }: Program): Program {
  return { file: '/bin/sh', args: ['-c', ENTER_FOLDER, cwd, file, ...args], cwd: '/' }
}

const ENTER_FOLDER = 'cd -P -- "$0" 2>/dev/null || exit; unset OLDPWD; exec "$@"'

/** Whether the program has yet to begin, since its folder lets nobody in so far. Only Linux tells. */
export function isEntering({ pid }: IPty): boolean {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(ENTER_FOLDER)
  } catch {
    return false
  }
}

const SETTINGS_MS = 1000

/** Whether a program reads a whole line there that isn't shown: so nearly all ask for a password. */
export async function readsHiddenLine(pty: IPty): Promise<boolean> {
  const { ptsName } = pty as IPty & { ptsName: string }
  const call = { program: '/bin/sh', args: ['-c', 'exec stty -a <"$0"', ptsName] }
  const { stdout } = await runWithLimits(call, { timeoutMs: SETTINGS_MS })
  const settings = Buffer.concat(stdout)
    .toString()
    .split(/[\s;]+/)
  return settings.includes('icanon') && settings.includes('-echo')
}

function shellEnvironment(id: string): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !OUTER_TERMINAL.includes(name))
  return {
    // One stray press of ← would move its conversation to the background, and leave a list of all agents in its place.
    CLAUDE_CODE_DISABLE_AGENT_VIEW: '1',
    ...withUtf8(Object.fromEntries(own), installedLocales),
    TERM_PROGRAM: 'Orvane',
    // Without it, programs make do with 256 colours.
    COLORTERM: 'truecolor',
    // A program in the terminal names its own session with it.
    ORVANE_SESSION_ID: id,
    PROMPT_EOL_MARK: '',
    // Agents' hooks know only this, not the folder that it lies in.
    ...(process.env['ORVANE_HOME'] && { ORVANE_SPOOL: spoolFolder(process.env['ORVANE_HOME']) }),
  }
}

/**
 * On Linux, Node.js takes a pty for finished as soon as the last program has closed it, and drops what it has not
 * read by then: the end of a program's output. So we keep it open ourselves until the program's end is reported. That is the
 * kernel's doing, whose rules a test can't change.
 */
function keepReadable(pty: IPty): void {
  const { ptsName } = pty as IPty & { ptsName?: string }
  if (type() !== 'Linux' || !ptsName) return
  const descriptor = openSync(ptsName, constants.O_RDWR | constants.O_NOCTTY)
  pty.onExit(() => closeSync(descriptor))
}
