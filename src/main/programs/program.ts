import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'

/** What to run, and how. */
export interface ProgramCall {
  program: string
  args: readonly string[]
  /** This and the environment are the application's own unless given. */
  cwd?: string | undefined
  env?: NodeJS.ProcessEnv | undefined
  /** For its standard input, which is empty otherwise. */
  input?: string | undefined
  /** In a session of its own it finds no terminal, and is killed together with what it started. */
  isDetached?: boolean
}

/** Hears what a program prints, piece by piece: the next one comes once the promise is kept. */
export type OutputListener = (piece: Buffer) => unknown

/** What nobody listens to goes nowhere. */
export interface ProgramOutput {
  stdout?: OutputListener
  stderr?: OutputListener
}

export interface Program {
  pid: number
  /** Its status, after all that it printed was heard; null when it was killed. */
  ended: Promise<number | null>
  /** Does nothing once it has ended. */
  kill(signal: NodeJS.Signals): void
}

/** Starts a program from this process, which stands still meanwhile. Fails when it can't be started. */
export async function startHere(call: ProgramCall, output: ProgramOutput): Promise<Program> {
  await ownTurn()
  const { program, args, cwd, env, input, isDetached = false } = call
  const child = spawn(program, args, {
    cwd,
    env,
    detached: isDetached,
    stdio: [
      input === undefined ? 'ignore' : 'pipe',
      output.stdout ? 'pipe' : 'ignore',
      output.stderr ? 'pipe' : 'ignore',
    ],
  })
  const closed = new Promise<number | null>(resolve => child.once('close', resolve))
  const heard = Promise.all([hear(child.stdout, output.stdout), hear(child.stderr, output.stderr)])
  // Whoever started it asks only once it runs.
  heard.catch(() => {})
  // It may end before it has read everything.
  child.stdin?.on('error', () => {})
  child.stdin?.end(input)
  endOutputWithProcess(child)
  await once(child, 'spawn')
  const pid = child.pid!
  return {
    pid,
    ended: heard.then(() => closed),
    kill(signal) {
      // After its end, the number may be another one's.
      if (child.exitCode !== null || child.signalCode !== null) return
      try {
        process.kill(isDetached ? -pid : pid, signal)
      } catch {
        // It has ended by itself.
      }
    },
  }
}

let lastStart = Promise.resolve()

/** Starting a program holds up everything for a moment, so only one starts in each turn of the event loop. */
function ownTurn(): Promise<void> {
  lastStart = lastStart.then(() => new Promise(resolve => setImmediate(resolve)))
  return lastStart
}

/** Read in this way, an output is never further ahead than one piece, and others get their turns in between. */
async function hear(output: Readable | null, listener: OutputListener | undefined): Promise<void> {
  try {
    for await (const piece of output ?? []) await listener?.(piece)
  } catch (error) {
    // It was closed because only others still had it open.
    if ((error as NodeJS.ErrnoException).code !== 'ERR_STREAM_PREMATURE_CLOSE') throw error
  }
}

/** What a program printed last may arrive this long after its end. */
const LAST_OUTPUT_MS = 250

/**
 * A shell's profile can leave programs running that hold the shell's output open. Whoever reads the output would wait
 * for their end too, which may never come.
 */
export function endOutputWithProcess(child: ChildProcess): void {
  const outputs = [child.stdout, child.stderr].filter(output => output !== null)
  const closeOutput = () => {
    // What has arrived but wasn't heard yet would be lost.
    if (outputs.every(output => output.readableLength === 0)) for (const output of outputs) output.destroy()
  }
  child.once('exit', () => {
    // An immediate comes after the reading of whatever has arrived, however busy the moment was.
    const timer = setInterval(() => setImmediate(closeOutput), LAST_OUTPUT_MS)
    child.once('close', () => clearInterval(timer))
  })
}
