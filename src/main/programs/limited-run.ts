import type { Program, ProgramCall } from './program'
import { startProgram } from './start-program'

export interface Limits {
  /** None unless given. */
  timeoutMs?: number | undefined
  /** For each of the two streams; none unless given. */
  maxOutputBytes?: number | undefined
  signal?: AbortSignal | undefined
  /** Gets what it prints piece by piece, in place of the caller. "enough" ends it as if it had ended well. */
  take?: ((piece: Buffer) => 'enough' | 'more') | undefined
  /** Hears all that it has printed on its standard error so far. */
  onErrorOutput?(text: string): void
  /** It is asked to end and not killed, and may outlive Orvane. */
  isAsked?: boolean
}

export interface RunEnd {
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

/** What ends with this process, as `kill` takes it: nobody would watch over its limits any more. */
const running = new Set<number>()
process.once('exit', () => {
  for (const target of running) {
    try {
      process.kill(target, 'SIGKILL')
    } catch {
      // It has ended by itself.
    }
  }
})

/**
 * Runs a program and answers what it printed; fails only when it can't be started. A limit ends it, together with what it
 * started if it has a session of its own, and nobody waits until it has.
 */
export function runWithLimits(call: ProgramCall, limits: Limits): Promise<ProgramRun> {
  const {
    timeoutMs,
    maxOutputBytes = Number.POSITIVE_INFINITY,
    signal,
    take,
    onErrorOutput,
    isAsked,
  } = limits
  return new Promise((resolve, reject) => {
    const output: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] }
    let program: Program | undefined
    let isOver = false
    const end = (run: RunEnd) => {
      isOver = true
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
      resolve({ ...output, ...run })
    }
    const kill = () => program?.kill(isAsked ? 'SIGTERM' : 'SIGKILL')
    const stop = (limit: NonNullable<RunEnd['stoppedBy']>) => {
      end({ status: null, stoppedBy: limit })
      kill()
    }
    const keep = (name: 'stdout' | 'stderr') => {
      let room = maxOutputBytes
      return (piece: Buffer) => {
        if (isOver) return
        output[name].push(piece.subarray(0, room))
        room -= piece.length
        if (name === 'stderr') onErrorOutput?.(Buffer.concat(output.stderr).toString())
        if (room < 0) stop('output')
      }
    }
    const pass = (piece: Buffer) => {
      if (isOver || take!(piece) === 'more') return
      end({ status: 0, stoppedBy: null })
      kill()
    }
    const timer = timeoutMs === undefined ? undefined : setTimeout(() => stop('time'), timeoutMs)
    const cancel = () => stop('signal')
    signal?.addEventListener('abort', cancel, { once: true })

    const run = async () => {
      program = await startProgram(call, { stdout: take ? pass : keep('stdout'), stderr: keep('stderr') })
      const target = call.isDetached ? -program.pid : program.pid
      if (!isAsked) running.add(target)
      if (isOver) kill()
      try {
        const { status } = await program.ended
        if (!isOver) end({ status, stoppedBy: null })
      } finally {
        running.delete(target)
      }
    }
    run().catch(reject)
    if (signal?.aborted) cancel()
  })
}
