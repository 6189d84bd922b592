import { nameOf } from '../../../shared/commands/agent-command'
import { splitWords } from '../processes/process-table'

const SHELL_NAMES: ReadonlySet<string> = new Set([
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

/** Whether a process's command is a shell; a login shell has a "-" before its name. */
export function isShell(command: string): boolean {
  return SHELL_NAMES.has(nameOf(command.trim()).replace(/^-/, ''))
}

/** A shell that was given a script or a command runs that, and what is typed is its input. */
export function isInteractiveShell(argv: string): boolean {
  const [program = '', ...rest] = splitWords(argv)
  if (!isShell(program)) return false
  return rest.every(word => /^-(?:[^-c]*|-(?!command).*)$/.test(word))
}
