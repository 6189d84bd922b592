import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { shellWord } from '../../login-shell/login-shell'
import { HIGHEST_END_STATUS } from './session-script'
import { markerLine } from './state-markers'

/** How long the connection may be silent: the interval times the count. */
export const KEEPALIVE_SECONDS = 15
export const KEEPALIVE_COUNT = 3
const CONNECT_TIMEOUT_SECONDS = 10
/** A shared connection goes on for so long without any session. */
const PERSIST_SECONDS = 60

/** The waits before each try; the last one repeats. */
const RECONNECT_SECONDS = [1, 2, 5, 5, 10, 10, 10, 30]
/** A try that lasted so long starts the waits over. */
const HELD_SECONDS = 20

/** Off: mouse reports of each kind, and reports of the focus. What ran on the host would get them after the next connect. */
const REPORTS_OFF = [1000, 1002, 1003, 1004, 1006, 1015].map(mode => `\\033[?${mode}l`).join('')

/** Leaves a program's own screen, and undoes what else it has set. */
const PROGRAM_OFF = '\\033[?1047l\\033[!p'

/** Rows for what ssh and the launcher say of one try. More would push the first of them out of their place. */
const NOTICE_ROWS = 6

/**
 * The program that a remote session's terminal runs here: it keeps one connection to the host, and connects again for as
 * long as ssh says that the connection failed, or was killed. Beside the script lie
 * - "….host" with what ssh is to run there, which may change at any time,
 * - "….ssh" with ssh's process,
 * - "….retry" when it is not to wait any longer,
 * - "….away" until the host has answered,
 * - "….ran" once it has, with the process there that ends with the connection, or 0 in tmux.
 */
export function launcherScript(host: string, ssh = 'ssh'): string {
  const program = ssh === 'ssh' ? ssh : shellWord(ssh)
  const destination = shellWord(host)
  const connect = [
    program,
    '-t',
    `-o ConnectTimeout=${CONNECT_TIMEOUT_SECONDS}`,
    `-o ServerAliveInterval=${KEEPALIVE_SECONDS}`,
    `-o ServerAliveCountMax=${KEEPALIVE_COUNT}`,
    // Settings for logins by hand may name another command, and ports that an earlier session has.
    '-o RemoteCommand=none -o ExitOnForwardFailure=no',
    '$2',
    destination,
    '"$1"',
  ].join(' ')
  const lost = `[Orvane] Connection to %s lost. Reconnecting in %ss (Ctrl-C stops).\\r\\n`
  const last = RECONNECT_SECONDS.length - 1
  return `#!/bin/sh
# Orvane remote session. Rewritten each time the terminal starts.
# What is said from here on gives way to what is said of the next try, until the host has answered.
away() {
  printf '\\033[J${'\\n'.repeat(NOTICE_ROWS)}\\033[${NOTICE_ROWS}A\\033[s'
  : >"$0.away"
}
# Settings may have connections shared. The first session carries all others then, which would end with it.
persist=$(${program} -G ${destination} 2>/dev/null | sed -n 's/^controlpersist no$/-o ControlPersist=${PERSIST_SECONDS}/p')
n=0
away
while :; do
  rm -f "$0.retry" "$0.ssh"
  ${markerLine('connecting')}
  began=$(date +%s)
  /bin/sh -c ${shellWord(`printf %s "$$" >"$0.ssh"; exec ${connect}`)} "$0" "$(cat "$0.host")" "$persist"
  status=$?
  # One that was killed has left the terminal as it needed it.
  stty sane 2>/dev/null
  printf '${REPORTS_OFF}'
  [ $status -gt ${HIGHEST_END_STATUS} ] || exit $status
  # One that is shared and dead would hold up the next try.
  ${program} -O stop ${destination} >/dev/null 2>&1
  [ $(($(date +%s) - began)) -lt ${HELD_SECONDS} ] || n=0
  case $n in
${RECONNECT_SECONDS.slice(0, last)
  .map((seconds, n) => `    ${n}) d=${seconds} ;;`)
  .join('\n')}
    *) d=${RECONNECT_SECONDS[last]} ;;
  esac
  [ $n -ge ${last} ] || n=$((n + 1))
  [ -e "$0.away" ] || { printf '${PROGRAM_OFF}\\n'; away; }
  ${markerLine('waiting', '"$d"')}
  printf '${lost}' ${destination} "$d"
  while [ "$d" -gt 0 ] && [ ! -e "$0.retry" ]; do
    sleep 1
    d=$((d - 1))
  done
  [ ! -e "$0.retry" ] || n=0
  printf '\\033[u\\033[J'
done
`
}

const FILES = ['', '.host', '.ssh', '.retry', '.away', '.ran']

/** The launchers of all sessions, and what lies beside them. */
export class Launchers {
  constructor(
    private readonly folder: string,
    private readonly ssh?: string,
  ) {}

  /** Where the session's own one is. */
  pathOf(sessionId: string): string {
    return join(this.folder, `${sessionId.replace(/[^A-Za-z0-9-]/g, '')}.sh`)
  }

  write(sessionId: string, host: string): void {
    const path = this.pathOf(sessionId)
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
    chmodSync(this.folder, 0o700)
    writeFileSync(path, launcherScript(host, this.ssh), { mode: 0o700 })
    chmodSync(path, 0o700)
  }

  /** From its next connection on, ssh runs this on the host. */
  runOnHost(sessionId: string, command: string): void {
    const file = `${this.pathOf(sessionId)}.host`
    // The launcher may read it at any moment.
    writeFileSync(`${file}.new`, command, { mode: 0o600 })
    renameSync(`${file}.new`, file)
  }

  /** The process of the session's ssh; 0 without one. */
  sshOf(sessionId: string): number {
    try {
      return Number(readFileSync(`${this.pathOf(sessionId)}.ssh`, 'utf8'))
    } catch {
      return 0
    }
  }

  /** What the session ran below on its host, as `noteRun` was told, by whichever start of Orvane; null before it ever ran. */
  ranBelow(sessionId: string): number | null {
    try {
      return Number(readFileSync(`${this.pathOf(sessionId)}.ran`, 'utf8'))
    } catch {
      return null
    }
  }

  noteRun(sessionId: string, hostPid: number): void {
    try {
      writeFileSync(`${this.pathOf(sessionId)}.ran`, `${hostPid}`, { mode: 0o600 })
    } catch (error) {
      console.error('[remote] The next start won’t know what runs on the host:', error)
    }
  }

  /** Has it wait no longer for its next try. Answers whether it could be told. */
  endWait(sessionId: string): boolean {
    try {
      writeFileSync(`${this.pathOf(sessionId)}.retry`, '', { mode: 0o600 })
      return true
    } catch (error) {
      console.error('[remote] The connection can’t be asked for:', error)
      return false
    }
  }

  /** What was last said of the lost connection has no successor. */
  hostAnswered(sessionId: string): void {
    this.delete(sessionId, ['.retry', '.away'])
  }

  forget(sessionId: string): void {
    this.delete(sessionId, FILES)
  }

  private delete(sessionId: string, files: readonly string[]): void {
    for (const end of files) rmSync(`${this.pathOf(sessionId)}${end}`, { force: true })
  }
}
