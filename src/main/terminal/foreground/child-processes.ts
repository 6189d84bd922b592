import { execFileSync } from 'node:child_process'
import { linuxParents } from '../../agents/linux-processes'
import { readAgentProcesses } from '../../agents/process-inspection'

const TIMEOUT_MS = 2_000

/** Whether the process has a child. False also when that cannot be told. */
export async function hasChild(pid: number): Promise<boolean> {
  return (await readAgentProcesses())?.some(({ ppid }) => ppid === pid) ?? false
}

/** Every process that has a child, while the caller waits. None when that cannot be told. */
export function parentProcesses(): ReadonlySet<number> {
  try {
    if (process.platform === 'linux') return new Set(linuxParents())
    const output = execFileSync('ps', ['-axo', 'ppid='], {
      encoding: 'utf8',
      timeout: TIMEOUT_MS,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    return new Set(output.split('\n').map(Number))
  } catch {
    return new Set()
  }
}
