import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { nameOf } from '../../../shared/commands/agent-command'
import { SHELL_NAMES } from '../../agents/shell-in-front'

const run = promisify(execFile)

const TIMEOUT_MS = 2_000

/**
 * The process group in front of a shell: null while the shell itself is, "unknown" when that cannot be told. Two
 * equal answers stand for the same program.
 */
export async function readForegroundProgram(shellPid: number): Promise<string | null> {
  try {
    const { stdout } = await run('ps', ['-o', 'tpgid=,comm=', '-p', String(shellPid)], {
      timeout: TIMEOUT_MS,
    })
    const [, group, command] = /^\s*(-?\d+)\s+(.+)/.exec(stdout) ?? []
    if (!group || !command) return 'unknown'
    return Number(group) === shellPid && isShell(command) ? null : group
  } catch {
    return 'unknown'
  }
}

/** Whether a process's command is a shell; a login shell has a "-" before its name. */
export function isShell(command: string): boolean {
  return SHELL_NAMES.has(nameOf(command.trim()).replace(/^-/, ''))
}
