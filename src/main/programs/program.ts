import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Socket } from 'node:net'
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
  /**
   * It works for Orvane until it is told to end: its input stays open, and nothing of what it started is left when it ends, or
   * when Orvane does, however that happens.
   */
  isTied?: boolean
}

/** Hears what a program prints, piece by piece: the next one comes once the promise is kept. */
export type OutputListener = (piece: Buffer) => unknown

/** What nobody listens to goes nowhere. */
export interface ProgramOutput {
  stdout?: OutputListener
  stderr?: OutputListener
}

/** The status of one that ended by itself, or what killed it. */
export interface ProgramEnd {
  status: number | null
  signal: NodeJS.Signals | null
}

export interface Program {
  pid: number
  /** Comes after all that it printed was heard. */
  ended: Promise<ProgramEnd>
  /** Does nothing once it has ended. */
  kill(signal: NodeJS.Signals): void
  /** More for the input of one that is tied; the promise is kept once it has taken that. */
  write(text: string): Promise<void>
}

/**
 * Runs a tied program. Beside it, in the same process group, waits a shell that holds a pipe from here: when that breaks, the whole
 * group is killed.
 */
const TIED = `
(trap '' TERM; read -r _; kill -KILL 0) <&3 >/dev/null 2>&1 3<&- &
exec "$0" "$@" 3<&-`

/** Starts a program from this process, which stands still meanwhile. Fails when it can't be started. */
export async function startHere(call: ProgramCall, output: ProgramOutput): Promise<Program> {
  await ownTurn()
  const { program, args, cwd, env, input, isTied = false } = call
  const hasGroup = call.isDetached || isTied
  const child = spawn(isTied ? '/bin/sh' : program, isTied ? ['-c', TIED, program, ...args] : args, {
    cwd,
    env,
    detached: hasGroup,
    stdio: [
      input === undefined && !isTied ? 'ignore' : 'pipe',
      output.stdout ? 'pipe' : 'ignore',
      output.stderr ? 'pipe' : 'ignore',
      ...(isTied ? ['pipe' as const] : []),
    ],
  })
  const closed = new Promise<ProgramEnd>(resolve =>
    child.once('close', (status, signal) => resolve({ status, signal })),
  )
  const heard = Promise.all([hear(child.stdout, output.stdout), hear(child.stderr, output.stderr)])
  // Whoever started it asks only once it runs.
  heard.catch(() => {})
  // It may end before it has read everything.
  for (const pipe of [child.stdin, child.stdio[3]]) pipe?.on('error', () => {})
  if (!isTied) child.stdin?.end(input)
  endOutputWithProcess(child)
  await once(child, 'spawn')
  const pid = child.pid!
  const signal = (name: NodeJS.Signals) => {
    try {
      process.kill(hasGroup ? -pid : pid, name)
    } catch {
      // It has ended by itself.
    }
  }
  // The waiting shell has kept the group's number from being given to others.
  if (isTied) child.once('exit', () => signal('SIGKILL'))
  return {
    pid,
    ended: heard.then(() => closed),
    kill(name) {
      // After its end, the number may be another one's.
      if (child.exitCode !== null || child.signalCode !== null) return
      child.stdin?.end()
      signal(name)
    },
    write: text => new Promise(resolve => child.stdin?.write(text, () => resolve())),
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
function endOutputWithProcess(child: ChildProcess): void {
  const outputs = [child.stdout, child.stderr].filter(output => output !== null) as Socket[]
  const isEmpty = () => outputs.every(output => output.readableLength === 0)
  const countRead = () => outputs.reduce((count, { bytesRead }) => count + bytesRead, 0)
  const closeOutput = () => {
    // What has arrived but wasn't heard yet would be lost.
    if (!isEmpty()) return
    const before = countRead()
    // Nor may more be waiting behind what was heard just now: that is read by the next turn.
    setImmediate(() => {
      if (isEmpty() && countRead() === before) for (const output of outputs) output.destroy()
    })
  }
  child.once('exit', () => {
    // An immediate comes after the reading of whatever has arrived, however busy the moment was.
    const timer = setInterval(() => setImmediate(closeOutput), LAST_OUTPUT_MS)
    child.once('close', () => clearInterval(timer))
  })
}
