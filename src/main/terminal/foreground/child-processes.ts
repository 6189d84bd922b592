import { execFile, execFileSync } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

const TIMEOUT_MS = 2_000

/** Whether the process has a child. False also when that cannot be told. */
export async function hasChild(pid: number): Promise<boolean> {
  try {
    const { stdout } = await run('pgrep', ['-P', String(pid)], { timeout: TIMEOUT_MS })
    return stdout.trim() !== ''
  } catch {
    // Exit status 1 says that there is none.
    return false
  }
}

/** Every process that has a child, while the caller waits. None when that cannot be told. */
export function parentProcesses(): ReadonlySet<number> {
  try {
    const output = execFileSync('ps', ['-axo', 'ppid='], {
      encoding: 'utf8',
      timeout: TIMEOUT_MS,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    return new Set(output.split('\n').map(Number))
  } catch {
    return new Set()
  }
}
