import { type ChildProcess, fork } from 'node:child_process'
import { nodeProgram } from './node-program'
import { type Program, type ProgramCall, type ProgramEnd, type ProgramOutput, startHere } from './program'

export type Stream = keyof ProgramOutput

export type ToStarter = { id: number } & (
  | { call: ProgramCall; streams: Stream[] }
  | { heard: Stream }
  | { signal: NodeJS.Signals }
  | { write: string }
)

export type FromStarter =
  | { isReady: true }
  | ({ id: number } & (
      | { pid: number }
      | { stream: Stream; piece: Buffer }
      | { isWritten: true }
      | { end: ProgramEnd }
      | { failure: { message: string; code: string | undefined } }
    ))

/** Before the next process takes the place of one that was killed. */
const PAUSE_MS = 1000

let starter: Starter | null = null

/** Starts a program without holding up the terminals. Fails when it can't be started. */
export function startProgram(call: ProgramCall, output: ProgramOutput = {}): Promise<Program> {
  return starter ? starter.start(call, output) : startHere(call, output)
}

/** From when its process is ready, programs are started by it; `file` is what it runs. */
export function startProgramsAside(file: string): Promise<void> {
  return new Promise(resolve => {
    const child = fork(file, { execPath: nodeProgram(), execArgv: [], serialization: 'advanced' })
    const own = new Starter(child)
    child.once('message', () => {
      // It ends with this process, and keeps it only while a program runs.
      child.unref()
      child.channel?.unref()
      starter = own
      resolve()
    })
    child.once('error', error => console.error('[programs] They are started by the main process:', error))
    child.once('exit', () => {
      const wasReady = starter === own
      if (wasReady) starter = null
      own.end()
      resolve()
      // Where the first one never was, the next would do no better.
      if (wasReady) setTimeout(() => void startProgramsAside(file), PAUSE_MS).unref()
    })
  })
}

interface Run {
  output: ProgramOutput
  /** Hear when it has taken what was written, one after the other. */
  writers: (() => void)[]
  begun(pid: number): void
  ended(end: ProgramEnd): void
  failed(error: Error): void
}

class Starter {
  private readonly runs = new Map<number, Run>()
  private count = 0

  constructor(private readonly child: ChildProcess) {
    child.on('message', (message: FromStarter) => {
      const run = 'id' in message && this.runs.get(message.id)
      if (!run) return
      if ('pid' in message) run.begun(message.pid)
      else if ('piece' in message) void this.hear(run, message)
      else if ('isWritten' in message) run.writers.shift()?.()
      else {
        this.forget(message.id)
        if ('end' in message) run.ended(message.end)
        else run.failed(Object.assign(new Error(message.failure.message), { code: message.failure.code }))
      }
    })
  }

  start(call: ProgramCall, output: ProgramOutput): Promise<Program> {
    const id = ++this.count
    this.child.channel?.ref()
    return new Promise((begin, fail) => {
      const ended = new Promise<ProgramEnd>((end, failLater) => {
        const writers: Run['writers'] = []
        const write = (text: string) =>
          new Promise<void>(resolve => {
            writers.push(resolve)
            this.tell({ id, write: text })
          })
        this.runs.set(id, {
          output,
          writers,
          begun: pid => begin({ pid, ended, kill: signal => this.tell({ id, signal }), write }),
          ended: end,
          failed(error) {
            fail(error)
            failLater(error)
          },
        })
      })
      // Whoever started it asks only once it runs.
      ended.catch(() => {})
      const { cwd = process.cwd(), env = process.env } = call
      const streams = (['stdout', 'stderr'] as const).filter(name => output[name])
      this.tell({ id, call: { ...call, cwd, env: { ...env } }, streams })
    })
  }

  end(): void {
    for (const run of this.runs.values()) run.failed(new Error('What had started the program has ended'))
    this.runs.clear()
  }

  private forget(id: number): void {
    this.runs.delete(id)
    if (this.runs.size === 0) this.child.channel?.unref()
  }

  private async hear(run: Run, { id, stream, piece }: { id: number; stream: Stream; piece: Buffer }) {
    try {
      await run.output[stream]!(piece)
      this.tell({ id, heard: stream })
    } catch (error) {
      this.forget(id)
      run.failed(error as Error)
      this.tell({ id, signal: 'SIGKILL' })
    }
  }

  private tell(message: ToStarter): void {
    // When it is gone, "exit" says so.
    this.child.send(message, () => {})
  }
}
