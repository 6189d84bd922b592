import { nameOf } from '../../shared/commands/agent-command'
import { readAgentProcesses, splitWords } from './process-inspection'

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
 * Whether a shell takes what is typed into the terminal of `shellPid`: that shell, or another one started inside it.
 * False when that cannot be told.
 */
export async function shellInFront(shellPid: number): Promise<boolean> {
  const rows = await readAgentProcesses()
  const group = rows?.find(({ pid }) => pid === shellPid)?.tpgid
  const leader = rows?.find(({ pid }) => pid === group)
  return leader !== undefined && isInteractiveShell(leader.argv)
}

/** A shell that was given a script or a command runs that, and what is typed is its input. */
export function isInteractiveShell(argv: string): boolean {
  const [program = '', ...rest] = splitWords(argv)
  if (!SHELL_NAMES.has(nameOf(program).replace(/^-/, ''))) return false
  return rest.every(word => /^-(?:[^-c]*|-(?!command).*)$/.test(word))
}
