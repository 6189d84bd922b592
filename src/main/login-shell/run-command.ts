import { type ChildProcess, execFile } from 'node:child_process'
import { promisify } from 'node:util'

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

const runFile = promisify(execFile)

/** Runs a program; each argument reaches it as it is. It finds nothing on its standard input. */
export function runProgram(
  program: string,
  args: readonly string[],
  { cwd, env, timeoutMs, maxOutputBytes = 1024 * 1024, signal }: CommandOptions = {},
): Promise<CommandOutput> {
  const running = runFile(program, args, { cwd, env, timeout: timeoutMs, maxBuffer: maxOutputBytes, signal })
  running.child.stdin?.end()
  endOutputWithProcess(running.child)
  return running
}

/** What a program printed last may arrive this long after its end. */
const LAST_OUTPUT_MS = 250

/**
 * A shell's profile can leave programs running that hold the shell's output open. Whoever reads the output would wait
 * for their end too, which may never come.
 */
export function endOutputWithProcess(child: ChildProcess): void {
  child.once('exit', () => {
    const closeOutput = () => {
      child.stdout?.destroy()
      child.stderr?.destroy()
    }
    // An immediate comes after the reading of whatever has arrived, however busy the moment was.
    const timer = setTimeout(() => setImmediate(closeOutput), LAST_OUTPUT_MS)
    child.once('close', () => clearTimeout(timer))
  })
}

/** Runs a command line through the system's own interpreter. */
export function execAsync(commandLine: string, options?: CommandOptions): Promise<CommandOutput> {
  return runProgram('/bin/sh', ['-c', commandLine], options)
}
