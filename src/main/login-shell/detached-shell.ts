import { type Limits, type ProgramRun, type RunEnd, runWithLimits } from '../programs/limited-run'

export interface ShellRun extends RunEnd {
  stdout: string
  stderr: string
}

/**
 * Runs a shell in a session of its own and answers what it printed; fails only when it can't be started. An interactive
 * shell would otherwise try to take over the terminal that Orvane was started from, and be stopped for it. A limit
 * ends the shell together with what it started.
 */
export async function runDetachedShell(
  shell: string,
  args: readonly string[],
  limits: Limits,
): Promise<ShellRun> {
  const { stdout, stderr, ...end } = await runDetached(shell, args, limits)
  return { stdout: Buffer.concat(stdout).toString(), stderr: Buffer.concat(stderr).toString(), ...end }
}

/** The same for any program, whose output may be long and no text. */
export function runDetached(program: string, args: readonly string[], limits: Limits): Promise<ProgramRun> {
  return runWithLimits({ program, args, isDetached: true }, limits)
}
