/*
 * Runs one shell script on a host over ssh and turns the lines it prints into a record of
 * programs, logins and tokens. `checkRemoteHost` builds the script, runs it and words each
 * failure; `readFindings` parses the output without touching the network. The two halves agree on
 * the sentinel line and on the `key=value` form, so a change to either side needs the other.
 */
import { maskSecretLines } from '../../../shared/mask-secrets'
import { isValidRemoteHost } from '../../../shared/remote/host-name'
import { isValidClaudeAccountName, type RemoteHostCheck } from '../../../shared/remote/hosts'
import { runDetached } from '../../login-shell/detached-shell'
import { maskOptions } from '../../mask-options'
import { scriptArguments } from '../ssh/host-script'
import { TOKEN_FOLDER } from './claude-account'

/**
 * Stays well below the 25 seconds for the whole run, so that ssh can give its own reason before
 * the run is stopped.
 */
const CONNECT_TIMEOUT_SECONDS = 10
const TIMEOUT_MS = 25_000
const MAX_OUTPUT_BYTES = 64_000
/**
 * Separates the answer from whatever a login prints first.
 */
const SENTINEL = '__ORVA_HOST_CHECK__'
const MAX_TOKENS = 12
const MAX_VALUE = 120

interface CheckOptions {
  ssh: string
  /** The person's home folder here, which no error names. */
  home: string
  timeoutMs?: number
}

/** Looks over ssh what a host has for sessions. Asks nobody for a password, and never fails. */
export async function checkRemoteHost(
  destination: string,
  { ssh, home, timeoutMs = TIMEOUT_MS }: CheckOptions,
): Promise<RemoteHostCheck> {
  const startedAt = Date.now()
  const failed = (error: string) => ({ connected: false, error, tookMs: Date.now() - startedAt })
  // The spread comes first, so the zero replaces the measured time: nothing was run.
  if (!isValidRemoteHost(destination)) return { ...failed('Not a valid ssh destination.'), tookMs: 0 }
  const limits = { timeoutMs, maxOutputBytes: MAX_OUTPUT_BYTES }
  try {
    const args = scriptArguments(destination, checkScript(), CONNECT_TIMEOUT_SECONDS)
    const { stdout, stderr, status, stoppedBy } = await runDetached(ssh, args, limits)
    // Comes before the output is read, so a run that was stopped halfway counts as failed even if
    // it printed some findings.
    if (stoppedBy === 'time') return failed(`No answer within ${Math.round(timeoutMs / 1000)} s.`)
    // The sentinel decides whether the host was reached, not the exit status.
    const findings = readFindings(Buffer.concat(stdout).toString())
    if (findings) return { connected: true, ...findings, tookMs: Date.now() - startedAt }
    // The last line of stderr that isn't blank is taken as the reason, since banners and warnings
    // tend to come before it.
    const why = Buffer.concat(stderr)
      .toString()
      .split('\n')
      .findLast(line => line.trim() !== '')
    if (why) return failed(clean(maskSecretLines([why.trim()], maskOptions(home)).lines[0] ?? ''))
    // 255 is what ssh itself ends with on an error of its own. This is reached only when stderr
    // said nothing.
    if (status === 255) return failed('ssh could not connect.')
    return failed(`The host's shell did not run the check (exit ${status ?? 'signal'}).`)
  } catch (error) {
    return failed(`Could not run ssh: ${clean((error as Error).message)}`)
  }
}

/** Prints what it finds, one line each, as a key, "=" and a value. */
function checkScript(): string {
  // Gives a piece of shell pipeline, not a value. `value` must hold one sed group, which `\1`
  // prints: from `"loggedIn": true,` comes `true`, and nothing when the field is absent.
  const field = (name: string, value: string) => `sed -n 's/.*"${name}": *${value}.*/\\1/p' | head -n 1`
  const loggedIn = field('loggedIn', '\\([a-z]*\\)')
  // Programs read from /dev/null, so none can wait for input. A missing program is printed as "-",
  // which differs from one whose line never came. Of a token, only its name and the login word are
  // printed; the token itself goes no further than the environment of one command.
  return `# On a Mac, installers add their folder in a file that only interactive shells read.
command -v claude >/dev/null && command -v codex >/dev/null ||
  more=$("$SHELL" -ilc env </dev/null 2>/dev/null | sed -n 's/^PATH=//p' | tail -n 1)
PATH=$PATH\${more:+:$more}
echo ${SENTINEL}
for program in tmux claude codex; do
  option=--version
  [ $program != tmux ] || option=-V
  if command -v $program >/dev/null 2>&1; then
    echo "$program=$($program $option 2>&1 </dev/null | head -n 1)"
  else
    echo "$program=-"
  fi
done
if command -v claude >/dev/null 2>&1; then
  status=$(claude auth status --json 2>/dev/null </dev/null)
  echo "claudeLogin=$(printf '%s\\n' "$status" | ${loggedIn})"
  echo "claudeAuth=$(printf '%s\\n' "$status" | ${field('authMethod', '"\\([A-Za-z0-9._-]*\\)"')})"
fi
cd "$HOME/${TOKEN_FOLDER}" 2>/dev/null || exit 0
ls -1 | sed -n 's/^token-//p' | head -n ${MAX_TOKENS} | while IFS= read -r name; do
  case $name in '' | *[!A-Za-z0-9_-]*) continue ;; esac
  [ -f "token-$name" ] || continue
  word=
  if command -v claude >/dev/null 2>&1; then
    word=$(CLAUDE_CODE_OAUTH_TOKEN=$(cat "token-$name") claude auth status --json 2>/dev/null </dev/null | ${loggedIn})
  fi
  echo "token.$name=$word"
done
exit 0`
}

/** Null when the script didn't run. */
export function readFindings(stdout: string): Omit<RemoteHostCheck, 'connected' | 'tookMs'> | null {
  const lines = stdout.split('\n').map(line => line.trim())
  const start = lines.indexOf(SENTINEL)
  if (start < 0) return null
  const found = new Map<string, string>()
  for (const line of lines.slice(start + 1)) {
    // Lines of another form leave `key` undefined and are skipped. The first value of a key stays,
    // and only the first "=" splits: `tmux=a=b` gives "a=b".
    const [, key, value = ''] = /^([A-Za-z]+|token\.[A-Za-z0-9_-]+)=(.*)$/s.exec(line) ?? []
    if (key && !found.has(key)) found.set(key, clean(value))
  }
  // Three outcomes: undefined when no line came, null when the program is missing or printed
  // nothing, else its version line.
  const version = (program: string) => {
    const line = found.get(program)
    return line === '-' || line === '' ? null : line
  }
  const programs = Object.fromEntries(
    ['tmux', 'claude', 'codex'].flatMap(name => {
      // A program without a line is left out of the record rather than set to null, so "not told"
      // and "not there" stay apart.
      const line = version(name)
      return line === undefined ? [] : [[name, line]]
    }),
  )
  const login = isLoggedIn(found.get('claudeLogin'))
  const method = found.get('claudeAuth') ?? ''
  // From `token.work=true` comes `{ name: 'work', loggedIn: true }`. Other keys give an empty
  // name, which the name check has to turn away.
  const tokens = [...found].flatMap(([key, word]) => {
    const name = key.startsWith('token.') ? key.slice('token.'.length) : ''
    return isValidClaudeAccountName(name) ? [{ name, loggedIn: isLoggedIn(word) }] : []
  })
  return {
    ...programs,
    claudeLogin: login === null ? 'unknown' : login ? 'logged-in' : 'logged-out',
    ...(/^[A-Za-z0-9._-]+$/.test(method) && { claudeAuthMethod: method }),
    ...(tokens.length > 0 && { claudeTokens: tokens.slice(0, MAX_TOKENS) }),
  }
}

/**
 * Null stands for any other word, also an empty or absent one, and becomes "unknown" for the main
 * login.
 */
const isLoggedIn = (word: string | undefined) => (word === 'true' ? true : word === 'false' ? false : null)

/**
 * Keeps only printable ASCII, so tabs, control characters and accented letters vanish. The cut to
 * 120 comes last and so counts only what is kept.
 */
const clean = (text: string) =>
  text
    .replace(/[^ -~]/g, '')
    .trim()
    .slice(0, MAX_VALUE)
