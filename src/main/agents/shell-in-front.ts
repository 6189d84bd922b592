import { execFileSync } from 'node:child_process'
import { nameOf } from '../../shared/commands/agent-command'
import { splitWords } from './process-inspection'

/** A key press waits for the answer, so a stuck process table must not hold it for long. */
const LOOKUP_TIMEOUT_MS = 1000

export const SHELL_NAMES: ReadonlySet<string> = new Set([
  'zsh',
  'bash',
  'sh',
  'dash',
  'ksh',
  'mksh',
  'tcsh',
  'csh',
  'fish',
  'nu',
  'xonsh',
  'elvish',
  'pwsh',
  'powershell',
])

/**
 * Whether a shell's own prompt takes what is typed into the terminal of `shellPid`: that shell, or another one
 * started inside it. False when that cannot be told. Blocks for two short commands at most.
 */
export function shellInFront(shellPid: number): boolean {
  try {
    const group = Number(processField(shellPid, 'tpgid='))
    return group > 0 && isInteractiveShell(processField(group, 'args='))
  } catch {
    return false
  }
}

/** A shell that was given a script or a command runs that, and what is typed is its input. */
export function isInteractiveShell(argv: string): boolean {
  const [program = '', ...rest] = splitWords(argv)
  if (!SHELL_NAMES.has(nameOf(program).replace(/^-/, ''))) return false
  return rest.every(word => /^-(?:[^-c]*|-(?!command).*)$/.test(word))
}

function processField(pid: number, field: string): string {
  return execFileSync('/bin/ps', ['-wwo', field, '-p', String(pid)], {
    encoding: 'utf8',
    timeout: LOOKUP_TIMEOUT_MS,
    stdio: ['ignore', 'pipe', 'ignore'],
  }).trim()
}
