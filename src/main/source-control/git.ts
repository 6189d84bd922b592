import { type CommandFailure, runProgram } from '../login-shell/run-command'

const MAX_OUTPUT_BYTES = 64 * 1024 * 1024

/** Runs git in a folder and answers what it printed; fails with git's own words. */
export async function git(folder: string, ...args: string[]): Promise<string> {
  try {
    const { stdout } = await runProgram('git', args, { cwd: folder, maxOutputBytes: MAX_OUTPUT_BYTES })
    return stdout
  } catch (error) {
    const { stderr, stdout, message } = error as CommandFailure
    // A commit with nothing in it is refused on the standard output.
    throw new Error(stderr?.trim() || stdout?.trim() || message, { cause: error })
  }
}

/** Names a file as git's status does, from the repository's top folder, and taken letter by letter. */
export function filePattern(path: string): string {
  return `:(top,literal)${path}`
}
