import { stat } from 'node:fs/promises'
import { stripTerminalControls } from '../shared/text/terminal-controls'
import { inTime, silentWords } from './disk/in-time'
import { execAsync } from './login-shell/run-command'
import { type Limits, runWithLimits } from './programs/limited-run'

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024
/** For how long somebody waits for what git knows. */
const PATIENCE_MS = 3000
/** How often its folders are looked at while git works: much of what it does may well take long. */
const LOOK_MS = 5000
const NOT_FOUND = 'Git was not found on this machine.'

/** Git in one folder. */
export type Git = (...args: string[]) => Promise<string>

/** Runs git in a folder and answers what it printed; fails with git's own words. */
export function git(folder: string, ...args: string[]): Promise<string> {
  return runGit(folder, args)
}

/** Asks git about a folder, and fails when it hangs, as it does on a network folder that is gone. */
export async function askGit<Answer>(folder: string, ask: (git: Git) => Promise<Answer>): Promise<Answer> {
  const tooLate = AbortSignal.timeout(PATIENCE_MS)
  try {
    return await ask((...args) => runGit(folder, args, { signal: tooLate }))
  } catch (error) {
    if (!tooLate.aborted) throw error
    throw new Error(`git did not answer within ${PATIENCE_MS / 1000} seconds`, { cause: error })
  }
}

/** Git's own words, and the status that it ended with. */
class GitFailure extends Error {
  constructor(
    message: string,
    readonly status: number | null,
  ) {
    super(message)
  }
}

/** Whether an older git refused what a newer one can do. */
export const isUnknownOption = (error: unknown) => error instanceof GitFailure && error.status === 129

/** On a Mac without developer tools, the system's own git only has a dialog ask for them, anew at each call. */
const IS_REAL = 'xcode-select -p >/dev/null 2>&1; [ $? -ne 2 ] || [ "$(command -v git)" != /usr/bin/git ]'
let isReal = false

/** False where git could not be called without asking the person for something. */
export async function hasGit(platform = process.platform): Promise<boolean> {
  isReal ||=
    platform !== 'darwin' ||
    (await execAsync(IS_REAL).then(
      () => true,
      () => false,
    ))
  return isReal
}

interface RunOptions extends Pick<Limits, 'signal' | 'take'> {
  /** For its standard input. Systems limit how much can be said in arguments. */
  input?: string
  env?: NodeJS.ProcessEnv
  /** Another folder that it works in. */
  place?: string | undefined
  /** A status that is no failure either: some comparisons end with one when they find something. */
  found?: number
}

/** The same for whoever has more to say. */
export async function runGit(
  folder: string,
  args: string[],
  { env, input, place = folder, found = 0, signal, ...options }: RunOptions = {},
): Promise<string> {
  if (!(await hasGit())) throw new Error(NOT_FOUND)
  // Git would take that for the folder in which Orvane itself runs, and commit what lies there.
  if (folder === '') throw new Error('No folder was named.')
  const call = {
    program: 'git',
    // Git enters the folder itself: starting a program in one that is gone would hold up all others.
    // Its words name files in their own letters.
    args: ['-C', folder, '-c', 'core.quotePath=false', ...args],
    input,
    // In a session of its own it finds no terminal. It would ask for names and passwords in the one that Orvane was
    // started from, and wait there.
    isDetached: true,
    env: {
      ...process.env,
      // The window speaks English, too, and some refusals are told apart by their words.
      LANGUAGE: 'en',
      // What only reads takes no lock: an agent's own git would fail meanwhile.
      GIT_OPTIONAL_LOCKS: '0',
      // gpg would ask for its passphrase in the terminal that Orvane was started from.
      GPG_TTY: undefined,
      ...env,
    },
  }
  // One that was killed would leave its locks behind.
  const silence = watchForSilence([folder, place])
  const stop = signal ? AbortSignal.any([signal, silence.signal]) : silence.signal
  const limits = { ...options, signal: stop, maxOutputBytes: MAX_OUTPUT_BYTES, isAsked: true }
  const run = await runWithLimits(call, limits)
    .catch((error: NodeJS.ErrnoException) => {
      throw error.code === 'ENOENT' ? new Error(NOT_FOUND, { cause: error }) : error
    })
    .finally(silence.end)
  if (run.stoppedBy === 'signal') throw stop.reason
  if (run.stoppedBy === 'output') throw new Error('Git printed more than can be read.')
  const text = Buffer.concat(run.stdout).toString()
  if (run.status === 0 || run.status === found) return text
  // A commit with nothing in it is refused on the standard output.
  const words = stripTerminalControls(Buffer.concat(run.stderr).toString()).trim() || text.trim()
  throw new GitFailure(forPeople(folder, words) || `git ended with status ${run.status}`, run.status)
}

function forPeople(folder: string, words: string): string {
  if (/^fatal: cannot change to .*: No such file or directory$/s.test(words)) {
    return `The folder “${folder}” was not found.`
  }
  if (words.startsWith('fatal: not a git repository (or any')) {
    return `The folder “${folder}” is not a git repository.`
  }
  if (words.includes('gpg failed to sign the data')) {
    return 'The commit could not be signed. Sign once in a terminal, so that gpg knows the passphrase.'
  }
  if (words.includes('incorrect passphrase supplied to decrypt private key')) {
    return 'The commit could not be signed. Run "ssh-add" in a terminal, so that the ssh-agent knows the passphrase.'
  }
  return words
}

/** The signal comes when one of the folders doesn't answer, as on a network disk that is gone. */
function watchForSilence(folders: readonly string[]): { signal: AbortSignal; end: () => void } {
  const silence = new AbortController()
  const missed = new Set<string>()
  const look = async (folder: string) => {
    const answer = await inTime(folder, () => stat(folder).catch(() => 'missing'))
    if (answer !== null) missed.delete(folder)
    // A disk at work may be slow once.
    else if (missed.has(folder)) silence.abort(new Error(silentWords(folder)))
    else missed.add(folder)
  }
  const timer = setInterval(() => {
    for (const folder of new Set(folders)) void look(folder)
  }, LOOK_MS)
  return { signal: silence.signal, end: () => clearInterval(timer) }
}

/** What git lists with `-z`. */
export const entriesOf = (output: string) => output.split('\0').filter(Boolean)

/** Whether the folder lies in a repository's working tree. */
export async function isInWorkTree(git: Git): Promise<boolean> {
  try {
    return (await git('rev-parse', '--is-inside-work-tree')).trim() === 'true'
  } catch (error) {
    if (/not a git repository/i.test((error as Error).message)) return false
    throw error
  }
}

/** The top folder of the repository: git names all files from there. */
export async function topFolder(folder: string): Promise<string> {
  return (await git(folder, 'rev-parse', '--show-toplevel')).replace(/\n$/, '')
}
