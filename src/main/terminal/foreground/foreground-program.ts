import { nameOf } from '../../../shared/commands/agent-command'
import { readAgentProcesses } from '../../agents/process-inspection'
import { SHELL_NAMES } from '../../agents/shell-in-front'

/**
 * The process group in front of a shell: null while the shell itself is, "unknown" when that cannot be told. Two
 * equal answers stand for the same program.
 */
export async function readForegroundProgram(shellPid: number): Promise<string | null> {
  const shell = (await readAgentProcesses())?.find(({ pid }) => pid === shellPid)
  if (!shell) return 'unknown'
  return shell.tpgid === shellPid && isShell(shell.command) ? null : String(shell.tpgid)
}

/** Whether a process's command is a shell; a login shell has a "-" before its name. */
export function isShell(command: string): boolean {
  return SHELL_NAMES.has(nameOf(command.trim()).replace(/^-/, ''))
}
