import { randomUUID } from 'node:crypto'
import { shellWord } from '../../login-shell/login-shell'

/**
 * What ssh is asked to run for a script of "sh". The person's login shell sets up the environment first, above all the
 * PATH; what else it reads, it could not be sure to understand.
 */
export function hostCommand(script: string): string {
  return `exec "$SHELL" -lc ${shellWord(`exec /bin/sh -c ${shellWord(script)}`)}`
}

/**
 * How ssh is called for a script while nobody looks. What people set up for their logins by hand is left out: a command of
 * their own, a terminal, and ports of this machine, which only one connection gets.
 */
export function scriptArguments(
  host: string,
  script: string,
  connectSeconds: number,
  more: readonly string[] = [],
): string[] {
  const options = [
    'BatchMode=yes',
    `ConnectTimeout=${connectSeconds}`,
    'RemoteCommand=none',
    'ClearAllForwardings=yes',
    ...more,
    // Sessions that came to share it would end with the script. One that is there already is used all the same.
    'ControlMaster=no',
  ]
  return ['-T', ...options.flatMap(option => ['-o', option]), host, hostCommand(script)]
}

/** The line behind which a script's answer begins: login files may have printed something before. */
export const newSentinel = (what: string) => `__ORVA_${what}_${randomUUID().replaceAll('-', '')}__`
