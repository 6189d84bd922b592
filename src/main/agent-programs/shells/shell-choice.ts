import { realpathSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'
import { isProgram } from '../../disk/paths'

const DEFAULT_SHELL = 'zsh'
const FALLBACK_SHELLS = ['/bin/zsh', '/bin/bash', '/bin/sh']
const WINDOWS_SHELLS = ['powershell.exe', 'cmd.exe']

/** These know "-l" only and refuse to start with "--login". */
const SHORT_LOGIN_SHELLS = new Set([
  'sh',
  'dash',
  'ash',
  'busybox',
  'ksh',
  'mksh',
  'lksh',
  'csh',
  'tcsh',
  'pwsh',
])
/** Knows no login shells, and refuses to start with either. */
const SHELL_WITHOUT_LOGIN = 'elvish'

/** The shell to start for the name or path that a person set, or one that exists. */
export function resolveShell(requested?: string | null): string {
  const windows = process.platform === 'win32'
  const name = requested || (windows ? WINDOWS_SHELLS[0]! : DEFAULT_SHELL)
  if (name.startsWith('/')) {
    if (isProgram(name)) return name
    console.warn(`Shell not found at ${name}, trying fallbacks...`)
  } else {
    const found = findOnPath(name)
    if (found) return found
    console.warn(`Shell '${name}' not found in PATH, trying fallbacks...`)
  }
  const fallback = windows ? WINDOWS_SHELLS.map(findOnPath).find(Boolean) : FALLBACK_SHELLS.find(isProgram)
  if (fallback) {
    console.log(`Using fallback shell: ${fallback}`)
    return fallback
  }
  const last = windows ? WINDOWS_SHELLS[0]! : DEFAULT_SHELL
  console.warn(`No valid shell found, using default: ${last}`)
  return last
}

/** What makes this shell a login shell. */
export function loginArguments(shell: string): string[] {
  const name = programName(shell)
  if (process.platform === 'win32' || name === SHELL_WITHOUT_LOGIN) return []
  return [SHORT_LOGIN_SHELLS.has(name) ? '-l' : '--login']
}

/** The name behind links: /bin/sh is another shell on every system. */
function programName(shell: string): string {
  try {
    return basename(realpathSync(shell))
  } catch {
    return basename(shell)
  }
}

function findOnPath(name: string): string | null {
  const folders = (process.env['PATH'] ?? '').split(delimiter).filter(folder => folder !== '')
  return folders.map(folder => join(folder, name)).find(isProgram) ?? null
}
