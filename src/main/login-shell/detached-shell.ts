import { spawn } from 'node:child_process'
import { endOutputWithProcess } from './run-command'

export interface ShellRun extends RunEnd {
  stdout: string
  stderr: string
}

interface RunEnd {
  /** Null when it was killed. */
  status: number | null
  /** The limit that ended it, if one did. */
  stoppedBy: 'time' | 'output' | 'signal' | null
}

export interface ProgramRun extends RunEnd {
  /** As it came. */
  stdout: Buffer[]
  stderr: Buffer[]
}

interface Limits {
  timeoutMs: number
  /** For each of the two streams. */
  maxOutputBytes: number
  signal?: AbortSignal
  /** Hears all that it has printed on its standard error so far. */
  onErrorOutput?(text: string): void
}

/** The first process of each run. */
const running = new Set<number>()
// Nobody would watch over their limits any more.
process.once('exit', () => running.forEach(killGroup))

/**
 * Runs a shell in a session of its own and answers what it printed; fails only when it can't be started. An interactive
 * shell would otherwise try to take over the terminal that Orvane was started from, and be stopped for it. A limit
 * ends the shell together with what it started.
 */
export async function runDetachedShell(
  shell: string,
  args: readonly string[],
  limits: Limits,
): Promise<ShellRun> {
  const { stdout, stderr, ...end } = await runDetached(shell, args, limits)
  return { stdout: Buffer.concat(stdout).toString(), stderr: Buffer.concat(stderr).toString(), ...end }
}

/** The same for any program, whose output may be long and no text. */
export function runDetached(
  program: string,
  args: readonly string[],
  { timeoutMs, maxOutputBytes, signal, onErrorOutput }: Limits,
): Promise<ProgramRun> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: ['ignore', 'pipe', 'pipe'] })
    endOutputWithProcess(child)
    const chunks: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] }
    const answer = (end: RunEnd) => resolve({ ...chunks, ...end })

    const { pid } = child
    if (pid !== undefined) running.add(pid)
    const stop = (limit: NonNullable<ShellRun['stoppedBy']>) => {
      answer({ status: null, stoppedBy: limit })
      child.stdout.destroy()
      child.stderr.destroy()
      // After its end, the number may be another one's.
      if (running.has(pid!)) killGroup(pid!)
    }
    for (const name of ['stdout', 'stderr'] as const) {
      let bytes = 0
      child[name].on('data', (chunk: Buffer) => {
        bytes += chunk.length
        if (bytes > maxOutputBytes) stop('output')
        else chunks[name].push(chunk)
      })
    }
    child.stderr.on('data', () => onErrorOutput?.(Buffer.concat(chunks.stderr).toString()))
    const timer = setTimeout(() => stop('time'), timeoutMs)
    const cancel = () => stop('signal')
    signal?.addEventListener('abort', cancel, { once: true })
    child.once('error', error => {
      clearTimeout(timer)
      reject(error)
    })
    child.once('exit', () => {
      running.delete(pid!)
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
    })
    child.once('close', status => answer({ status, stoppedBy: null }))
  })
}

function killGroup(leader: number): void {
  try {
    process.kill(-leader, 'SIGKILL')
  } catch {
    // It has ended by itself.
  }
}
