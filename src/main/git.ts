import { type CommandFailure, runProgram } from './login-shell/run-command'

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024
/** For how long somebody waits for what git knows. */
const PATIENCE_MS = 3000

/** Git in one folder. */
export type Git = (...args: string[]) => Promise<string>

/** Runs git in a folder and answers what it printed; fails with git's own words. */
export function git(folder: string, ...args: string[]): Promise<string> {
  return run(folder, args)
}

/** Asks git about a folder, and fails when it hangs, as it does on a network folder that is gone. */
export async function askGit<Answer>(folder: string, ask: (git: Git) => Promise<Answer>): Promise<Answer> {
  const tooLate = AbortSignal.timeout(PATIENCE_MS)
  try {
    return await ask((...args) => run(folder, args, tooLate))
  } catch (error) {
    if (!tooLate.aborted) throw error
    throw new Error(`git did not answer within ${PATIENCE_MS / 1000} seconds`, { cause: error })
  }
}

async function run(folder: string, args: string[], signal?: AbortSignal): Promise<string> {
  try {
    // Git enters the folder itself: starting a program in one that is gone would hold up everything.
    const { stdout } = await runProgram('git', ['-C', folder, ...args], {
      // The window speaks English, too, and some refusals are told apart by their words.
      env: { ...process.env, LANGUAGE: 'en' },
      maxOutputBytes: MAX_OUTPUT_BYTES,
      signal,
    })
    return stdout
  } catch (error) {
    const { code, stderr, stdout, message } = error as CommandFailure
    if (code === 'ENOENT') throw new Error('Git was not found on this machine.', { cause: error })
    // A commit with nothing in it is refused on the standard output.
    throw new Error(stderr?.trim() || stdout?.trim() || message, { cause: error })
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
