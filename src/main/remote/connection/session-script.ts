import { commandStart } from '../../../shared/commands/agent-command'
import { isPlainWord } from '../../../shared/commands/plain-start-command'
import { lex } from '../../../shared/commands/shell-lexer'
import { HISTORY_LINES } from '../../../shared/emulator/waiting-output'
import type { RemoteClaudeAccount, RemoteTarget, TmuxReference } from '../../../shared/records/workspaces'
import { isValidClaudeAccountName } from '../../../shared/remote/hosts'
import { isValidTmuxName, REMOTE_TMUX_SOCKET, remoteTmuxSessionFor } from '../../../shared/remote/tmux'
import { shellWord } from '../../login-shell/login-shell'
import { CLAUDE_ACCOUNT_NOTES, TOKEN_FOLDER } from '../hosts/claude-account'
import { markerLine } from './state-markers'

/** What ends on the host says nothing higher. Above it, ssh says that it lost the connection, or was killed. */
export const HIGHEST_END_STATUS = 128
const CONNECTION_LOST = 255

/** When tmux fails after so long, its server was ended under it, as by a restart of the host. */
const STOOD_SECONDS = 5

/** Below a terminal that shows it, tmux draws letters of all languages only when it is told that it may. */
const OWN_TMUX = `tmux -u -L ${REMOTE_TMUX_SOCKET}`

/**
 * Shows a session on the host: in tmux, so that it outlives the connection, or else in a shell. `leftPid` is the process that it
 * ran below there on the last connection.
 */
export function sessionScript(
  target: RemoteTarget,
  sessionId: string,
  leftPid: number | null = null,
): string {
  if (target.tmux) return attachScript(target.tmux)
  const { name } = remoteTmuxSessionFor(target, sessionId)
  const { command = '' } = target
  const begin = [...accountLines(target.claudeAccount), ...(command ? runCommand(command) : [])]
  // Each quote within quotes makes the script four times as long there, and systems limit how long it may be. So the command
  // is handed on beside the lines that run it.
  const inTmux = ['command=$0', ...begin, 'exec "$SHELL" -l'].join('\n')
  const run = `exec /bin/sh -c ${shellWord(inTmux)} ${shellWord(command)}`
  const start = begin.length === 0 ? '' : ` ${shellWord(run)}`
  const enterFolder = `cd ${folderWord(target.cwd)} || exit 1`
  return [
    // By these, programs know how many colours there are. Not every host has heard of tmux's own terminal.
    'COLORTERM=truecolor; export COLORTERM',
    // As in the terminals here, unless the person has set it.
    // biome-ignore lint/suspicious/noTemplateCurlyInString: a shell reads it
    'CLAUDE_CODE_DISABLE_AGENT_VIEW=${CLAUDE_CODE_DISABLE_AGENT_VIEW-1}; export CLAUDE_CODE_DISABLE_AGENT_VIEW',
    'if command -v tmux >/dev/null 2>&1; then',
    'infocmp tmux-256color >/dev/null 2>&1 && term=tmux-256color || term=screen-256color',
    `if ${OWN_TMUX} has-session -t ${shellWord(`=${name}`)} 2>/dev/null; then`,
    ...historyLines(name),
    'else',
    markerLine('fresh'),
    enterFolder,
    'fi',
    ...SCROLL_AWAY,
    markerLine('connected'),
    PASS_ON,
    'began=$(date +%s)',
    `${OWN_TMUX} -f /dev/null start-server \\; ` +
      'set-option -s escape-time 0 \\; ' +
      // Agents want to hear of it, and some advise to turn it on.
      'set-option -s focus-events on \\; ' +
      // What is printed stays in the terminal's own history: no other screen, and no scrolling by several lines at once,
      // for which terminals keep none of them.
      "set-option -g terminal-overrides ',*:smcup@:rmcup@:indn@:Tc:Ms=\\E]52;%p1%s;%p2%s\\007' \\; " +
      // What agents copy gets to the terminal, which decides what becomes of it.
      'set-option -s set-clipboard on \\; ' +
      'set-option -g default-terminal "$term" \\; ' +
      `set-option -g history-limit ${HISTORY_LINES} \\; ` +
      `new-session -A -s ${name}${start} \\; ` +
      'set-option status off \\; set-option mouse off \\; set-option prefix None \\; ' +
      "if-shell -F '#{pane_in_mode}' 'send-keys -X cancel'",
    'status=$?',
    `[ $status -eq 0 ] || [ $(($(date +%s) - began)) -lt ${STOOD_SECONDS} ] || exit ${CONNECTION_LOST}`,
    'exit $status',
    'fi',
    ...(leftPid ? hangUpLines(leftPid, name) : []),
    markerLine('fresh'),
    markerLine('connected', '$$'),
    enterFolder,
    printLine('[Orvane] tmux is not installed here, so this session ends if the connection drops.'),
    `command=${shellWord(command)}`,
    ...begin,
    'trap : INT QUIT',
    '"$SHELL" -l',
    'status=$?',
    `[ $status -le ${HIGHEST_END_STATUS} ] || exit 1`,
    'exit $status',
  ].join('\n')
}

/**
 * Ends what still runs on the terminal of the last connection. A host may take hours to notice that a line is dead, and an
 * agent that nobody can reach would go on beside the next one in the same conversation.
 */
function hangUpLines(pid: number, name: string): string[] {
  // A process that has lost its terminal shows a "?", as all do that never had one. It is ending already.
  const sameTerminal = `$1 == ${pid} && $2 ~ /[0-9]/ { lost = $2 } { terminal[$1] = $2 }
END { if (lost) for (pid in terminal) if (terminal[pid] == lost) print pid }`
  return [
    // The number may be another process's by now.
    `case $(ps -ww -o args= -p ${pid} 2>/dev/null) in *${name}*)`,
    `kill -HUP $(ps -A -o pid= -o tty= | awk '${sameTerminal}') 2>/dev/null ;;`,
    'esac',
  ]
}

function attachScript({ socket, name }: TmuxReference): string {
  const tmux = socket === 'default' ? 'tmux -u' : OWN_TMUX
  const session = shellWord(`=${name}`)
  return [
    markerLine('connected'),
    `if ! command -v tmux >/dev/null 2>&1 || ! ${tmux} has-session -t ${session} 2>/dev/null; then`,
    printLine(`[Orvane] The tmux session ${name} is not running on this host any more.`),
    'exit 1',
    'fi',
    ...(socket === REMOTE_TMUX_SOCKET ? [...historyLines(name), ...SCROLL_AWAY, PASS_ON] : []),
    `exec ${tmux} attach-session -t ${session}`,
  ].join('\n')
}

/**
 * Prints all that has left the session's screen, in place of what the terminal holds: while nobody was connected, more was
 * printed than the screen, which is all that tmux itself brings back.
 */
function historyLines(name: string): string[] {
  const pane = `-t ${shellWord(`=${name}:`)}`
  return [
    "printf '\\033[H\\033[2J\\033[3J'",
    `if [ "$(${OWN_TMUX} display-message -p ${pane} '#{history_size}')" != 0 ]; then`,
    `${OWN_TMUX} capture-pane -p -e -J -S - -E -1 ${pane}`,
    "printf '\\033[0m'",
    'fi',
  ]
}

/** Moves what the terminal shows into its history, since tmux draws over it. */
const SCROLL_AWAY = [
  'set -- $(stty size)',
  'left=$1',
  'while [ "$left" -gt 1 ] 2>/dev/null; do echo; left=$((left - 1)); done',
]

/**
 * When tmux starts, it throws away what was printed and not read yet. So it shall find only characters that show nothing: more
 * than a terminal keeps until they are read.
 */
const PASS_ON = 'head -c 16384 /dev/zero'

/** Ends the session on its host; null when that is not for Orvane to end. */
export function endScript(target: RemoteTarget, sessionId: string): string | null {
  const { socket, name } = remoteTmuxSessionFor(target, sessionId)
  if (socket !== REMOTE_TMUX_SOCKET || !isValidTmuxName(name)) return null
  const end = `tmux -L ${REMOTE_TMUX_SOCKET} kill-session -t ${shellWord(`=${name}`)} 2>/dev/null`
  // It may be just about to start.
  return `${end} || { sleep 1; ${end}; }; exit 0`
}

/** Gives the session its Claude account. The token itself never leaves the host. */
function accountLines(account: RemoteClaudeAccount | undefined): string[] {
  if (!account) return []
  const { name, note } = account
  if (!isValidClaudeAccountName(name)) {
    const why = note ? CLAUDE_ACCOUNT_NOTES[note] : 'no account was chosen'
    return [printLine(`[Orvane] Claude account: ${why} — this session has none.`)]
  }
  const file = `"$HOME"/${TOKEN_FOLDER}/token-${name}`
  const missing = `[Orvane] Claude account: no ~/${TOKEN_FOLDER}/token-${name} on this host — this session has none.`
  return [
    `if [ -r ${file} ]; then CLAUDE_CODE_OAUTH_TOKEN=$(cat ${file}); export CLAUDE_CODE_OAUTH_TOKEN; ` +
      `else ${printLine(missing)}; fi`,
  ]
}

/**
 * The person's own command line is for their own shell. Ctrl+C ends it, and not what follows it. On a Mac, agents' installers add
 * their folder in a file that only interactive shells read. But these take a line only when it needs them: their files may also
 * hand over to another shell, which never hears of it.
 */
function runCommand(command: string): string[] {
  const { tokens } = lex(command)
  const program = tokens[commandStart(tokens)]?.raw ?? ''
  const finds = `command -v ${program}`
  const look = [
    `${finds} >/dev/null || "$SHELL" -lc "${finds}" </dev/null >/dev/null 2>&1 ||`,
    // Start files may print something, too.
    `case $("$SHELL" -ilc "${finds} && echo ${FOUND}" </dev/null 2>/dev/null) in *${FOUND}*)`,
    // The last program of such a line takes the shell's place, and would keep the terminal from what follows.
    "how=-ilc end='\n:' ;; esac",
  ]
  const run = '"$SHELL" $how "$command$end"'
  return ['trap : INT QUIT', 'how=-lc end=', ...(isPlainWord(program) ? look : []), run]
}

const FOUND = '__ORVA_FOUND__'

const printLine = (text: string) => `printf '%s\\r\\n' ${shellWord(text)}`

function folderWord(folder: string | undefined): string {
  if (folder === undefined || folder === '~') return '"$HOME"'
  if (folder.startsWith('~/')) return `"$HOME"/${shellWord(folder.slice(2))}`
  // Its name may begin like an option, and CDPATH may lead to another folder of that name.
  return shellWord(folder.startsWith('/') ? folder : `./${folder}`)
}
