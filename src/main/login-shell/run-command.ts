import { runWithLimits } from '../programs/limited-run'

export interface CommandOptions {
  cwd?: string
  /** The application's own unless given. */
  env?: NodeJS.ProcessEnv
  /** No limit unless given. */
  timeoutMs?: number
  /** For each of the two streams; 1 MiB unless given. */
  maxOutputBytes?: number
  /** Ends the program, and fails at once even if it won't end. */
  signal?: AbortSignal
  /** For its standard input, which is empty otherwise. Systems limit how long an argument may be. */
  input?: string | undefined
}

export interface CommandOutput {
  stdout: string
  stderr: string
}

/** How a command fails that could not start, was killed, printed too much or ended with a status other than 0. */
export interface CommandFailure extends Error, CommandOutput {
  /** The exit status, or the system's word for why there is none. */
  code?: number | string | null
  killed?: boolean
}

const STOPPED = {
  time: 'The command took too long',
  output: 'The command printed too much',
  signal: 'The command was stopped',
}

/** Runs a program; each argument reaches it as it is. */
export async function runProgram(
  program: string,
  args: readonly string[],
  { cwd, env, input, maxOutputBytes = 1024 * 1024, ...limits }: CommandOptions = {},
): Promise<CommandOutput> {
  const call = { program, args, cwd, env, input }
  const run = await runWithLimits(call, { maxOutputBytes, ...limits, isAsked: true }).catch(
    (error: Error) => {
      throw Object.assign(error, { stdout: '', stderr: '' })
    },
  )
  const stdout = Buffer.concat(run.stdout).toString()
  const stderr = Buffer.concat(run.stderr).toString()
  if (run.status === 0) return { stdout, stderr }
  const message = run.stoppedBy ? STOPPED[run.stoppedBy] : failureMessage(program, args, stderr)
  const failure = { code: run.status, killed: run.stoppedBy !== null, stdout, stderr }
  throw Object.assign(new Error(message), failure) satisfies CommandFailure
}

export const failureMessage = (program: string, args: readonly string[], stderr: string) =>
  `Command failed: ${[program, ...args].join(' ')}\n${stderr}`

/** Runs a command line through the system's own interpreter. */
export function execAsync(commandLine: string, options?: CommandOptions): Promise<CommandOutput> {
  return runProgram('/bin/sh', ['-c', commandLine], options)
}
