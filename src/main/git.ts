import { type ChildProcess, spawn } from 'node:child_process'
import { endOutputWithProcess } from './login-shell/run-command'

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024
/** For how long somebody waits for what git knows. */
const PATIENCE_MS = 3000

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
export class GitFailure extends Error {
  constructor(
    message: string,
    readonly status: number | null,
  ) {
    super(message)
  }
}

interface RunOptions {
  /** Ends git, and fails at once even if it won't end. */
  signal?: AbortSignal
  /** For its standard input. Systems limit how much can be said in arguments. */
  input?: string
  /** Gets what git prints piece by piece, in place of the caller. Git is ended once it answers that it has enough. */
  take?: (piece: Buffer) => 'enough' | 'more'
  env?: NodeJS.ProcessEnv
}

let lastStart = Promise.resolve()

/** Starting a program holds up everything for a moment, so only one starts in each turn of the event loop. */
function ownTurn(): Promise<void> {
  lastStart = lastStart.then(() => new Promise(resolve => setImmediate(resolve)))
  return lastStart
}

/** The same for whoever has more to say. */
export async function runGit(
  folder: string,
  args: string[],
  { signal, input, take, env }: RunOptions = {},
): Promise<string> {
  await ownTurn()
  return new Promise((resolve, reject) => {
    // Git enters the folder itself: starting a program in one that is gone would hold up everything.
    const child = spawn('git', ['-C', folder, ...args], {
      // In a session of its own it finds no terminal. It would ask for names and passwords in the one that Orvane was
      // started from, and wait there.
      detached: true,
      env: {
        ...process.env,
        // The window speaks English, too, and some refusals are told apart by their words.
        LANGUAGE: 'en',
        // What only reads takes no lock: an agent's own git would fail meanwhile.
        GIT_OPTIONAL_LOCKS: '0',
        ...env,
      },
    })
    endOutputWithProcess(child)
    const output: Buffer[] = []
    const problems: Buffer[] = []
    let bytes = 0

    const giveUp = () => {
      endGroup(child)
      reject(signal!.reason)
    }
    child.stdout.on('data', (piece: Buffer) => {
      if (take) {
        if (take(piece) === 'more') return
        resolve('')
        endGroup(child)
        child.stdout.destroy()
        return
      }
      bytes += piece.length
      if (bytes <= MAX_OUTPUT_BYTES) output.push(piece)
      else {
        reject(new Error('Git printed more than can be read.'))
        endGroup(child)
      }
    })
    child.stderr.on('data', (piece: Buffer) => problems.push(piece))
    child.once('error', (error: NodeJS.ErrnoException) => {
      const isMissing = error.code === 'ENOENT'
      reject(isMissing ? new Error('Git was not found on this machine.', { cause: error }) : error)
    })
    child.once('close', status => {
      signal?.removeEventListener('abort', giveUp)
      const text = Buffer.concat(output).toString()
      if (status === 0) resolve(text)
      // A commit with nothing in it is refused on the standard output.
      else {
        const words = Buffer.concat(problems).toString().trim() || text.trim()
        reject(new GitFailure(words || `git ended with status ${status}`, status))
      }
    })
    // It may end before it has read everything.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
    if (signal?.aborted) giveUp()
    else signal?.addEventListener('abort', giveUp, { once: true })
  })
}

/** Git's own helpers end with it. It removes its locks. */
function endGroup({ pid, exitCode }: ChildProcess): void {
  if (pid === undefined || exitCode !== null) return
  try {
    process.kill(-pid, 'SIGTERM')
  } catch {
    // It has ended by itself.
  }
}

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
