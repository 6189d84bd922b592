import type { RemoteTarget } from '../../shared/records/workspaces'
import { shellWord } from '../login-shell/login-shell'
import { HIGHEST_END_STATUS, hostCommand, sessionScript } from './host-scripts'
import { markerLine } from './state-markers'

/** How long the connection may be silent: the interval times the count. */
export const KEEPALIVE_SECONDS = 15
export const KEEPALIVE_COUNT = 3
const CONNECT_TIMEOUT_SECONDS = 10

/** The waits before each try; the last one repeats. */
const RECONNECT_SECONDS = [1, 2, 5, 5, 10, 10, 10, 30]
/** A try that lasted so long starts the waits over. */
const HELD_SECONDS = 20

/** Off: mouse reports of each kind, and reports of the focus. What ran on the host would get them after the next connect. */
const REPORTS_OFF = [1000, 1002, 1003, 1004, 1006, 1015].map(mode => `\\033[?${mode}l`).join('')

/**
 * The program that a remote session's terminal runs here: it keeps one connection to the host, and connects again for as
 * long as ssh says that the connection failed, or was killed. Beside the script lie "….ssh" with ssh's process, and "….retry" when it is
 * not to wait any longer.
 */
export function launcherScript(target: RemoteTarget, sessionId: string, ssh = 'ssh'): string {
  const program = ssh === 'ssh' ? ssh : shellWord(ssh)
  const connect = [
    program,
    '-t',
    `-o ConnectTimeout=${CONNECT_TIMEOUT_SECONDS}`,
    `-o ServerAliveInterval=${KEEPALIVE_SECONDS}`,
    `-o ServerAliveCountMax=${KEEPALIVE_COUNT}`,
    // Settings for logins by hand may name another command, and ports that an earlier session has.
    '-o RemoteCommand=none -o ExitOnForwardFailure=no',
    shellWord(target.host),
    '"$1"',
  ].join(' ')
  const lost = `\\r\\n[Orvane] Connection to %s lost. Reconnecting in %ss (Ctrl-C stops).\\r\\n`
  const last = RECONNECT_SECONDS.length - 1
  return `#!/bin/sh
# Orvane remote session. Rewritten each time the terminal starts.
session=${shellWord(hostCommand(sessionScript(target, sessionId)))}
n=0
while :; do
  rm -f "$0.retry" "$0.ssh"
  ${markerLine('connecting')}
  began=$(date +%s)
  /bin/sh -c ${shellWord(`printf %s "$$" >"$0.ssh"; exec ${connect}`)} "$0" "$session"
  status=$?
  # One that was killed has left the terminal as it needed it.
  stty sane 2>/dev/null
  printf '${REPORTS_OFF}'
  [ $status -gt ${HIGHEST_END_STATUS} ] || exit $status
  # Settings may have connections shared. One that is dead would hold up the next try.
  ${program} -O stop ${shellWord(target.host)} >/dev/null 2>&1
  [ $(($(date +%s) - began)) -lt ${HELD_SECONDS} ] || n=0
  case $n in
${RECONNECT_SECONDS.slice(0, last)
  .map((seconds, n) => `    ${n}) d=${seconds} ;;`)
  .join('\n')}
    *) d=${RECONNECT_SECONDS[last]} ;;
  esac
  [ $n -ge ${last} ] || n=$((n + 1))
  ${markerLine('waiting', '"$d"')}
  printf '${lost}' ${shellWord(target.host)} "$d"
  while [ "$d" -gt 0 ] && [ ! -e "$0.retry" ]; do
    sleep 1
    d=$((d - 1))
  done
  [ ! -e "$0.retry" ] || n=0
done
`
}
