import { runProgram } from '../../login-shell/run-command'

const LIMITS = { timeoutMs: 5000, maxOutputBytes: 16 * 1024 * 1024 }

/** What lists a system's accounts, and the rows of those with which a person can log in. */
const SYSTEMS = {
  mac: { command: 'dscl', args: ['.', '-list', '/Users', 'UniqueID'], row: /\s(\d+)$/, firstPerson: 501 },
  linux: {
    command: 'getent',
    args: ['passwd'],
    row: /^[^:]*:[^:]*:(\d+):.*:(?!.*\/(?:nologin|false)$)[^:]*$/,
    firstPerson: 1000,
  },
}
type System = keyof typeof SYSTEMS

/** Whether somebody else can log in to this computer. Where nothing tells, they may. */
export async function othersCanLogIn(): Promise<boolean> {
  const system = process.platform === 'darwin' ? 'mac' : 'linux'
  const { command, args } = SYSTEMS[system]
  try {
    return hasOthers((await runProgram(command, args, LIMITS)).stdout, system)
  } catch (error) {
    console.error('[phone] who can log in to this computer, nothing tells:', error)
    return true
  }
}

export function hasOthers(accounts: string, system: System, own = process.getuid!()): boolean {
  const { row, firstPerson } = SYSTEMS[system]
  const ids = accounts.split('\n').map(text => Number(row.exec(text)?.[1]))
  // Accounts from a company's directory may be listed nowhere, neither the own one nor others.
  return !ids.includes(own) || ids.some(id => id >= firstPerson && id !== own)
}
