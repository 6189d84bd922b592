import {
  type CommandFailure,
  type CommandOptions,
  type CommandOutput,
  failureMessage,
  runProgram,
} from './run-command'

export function loginShell(): string {
  return process.env['SHELL'] || '/bin/zsh'
}

/** Runs a command line through the person's login shell, after changing to `cwd` when it is given. */
export function execWithShell(
  commandLine: string,
  { cwd, ...limits }: CommandOptions = {},
): Promise<CommandOutput> {
  // The folder is entered after the profile has run, which may change it.
  return runProgram(loginShell(), ['-l', '-c', `${enter(cwd)}${commandLine}`], limits)
}

/**
 * Runs a program in the environment that the login shell sets up. No argument is read by a shell, and what the
 * profile itself prints does not get into the program's output.
 */
export async function runProgramWithShell(
  program: string,
  args: readonly string[],
  { cwd, ...limits }: CommandOptions = {},
): Promise<CommandOutput> {
  const command = [program, ...args].map(shellWord).join(' ')
  try {
    return await runProgram('/bin/sh', behindProfile(loginShell(), `${enter(cwd)}exec ${command}`), limits)
  } catch (error) {
    const failure = error as CommandFailure
    // It would name the shell and its long command line.
    if (typeof failure.code === 'number') failure.message = failureMessage(program, args, failure.stderr)
    throw failure
  }
}

/**
 * Arguments for "sh" that start the login shell and keep what the profile prints out of the output of `commandLine`'s
 * last command, and the profile from reading its input: only that command gets the real ones, which the shell holds for it as
 * descriptors 3 and 4.
 */
export function behindProfile(shell: string, commandLine: string): string[] {
  return [
    '-c',
    'exec "$0" -l -c "$1" 3>&1 >/dev/null 4<&0 </dev/null',
    shell,
    `${commandLine} >&3 3>&- <&4 4<&-`,
  ]
}

const enter = (folder?: string) => (folder ? `cd ${shellWord(folder)} && ` : '')

/**
 * One word that no shell reads anything into. Backslashes stand outside the quotes as well, because fish reads
 * them inside.
 */
export function shellWord(text: string): string {
  return `'${text.replace(/['\\]/g, character => `'\\${character}'`)}'`
}
