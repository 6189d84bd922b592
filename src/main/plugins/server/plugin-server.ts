import { CALL_TOO_LARGE, MAX_CALL_CHARS } from '../../../shared/plugins/panel-messages'
import { beginning } from '../../beginning'
import { isRecord, parseRecord } from '../../disk/json-record'
import type { Program } from '../../programs/program'
import { startProgram } from '../../programs/start-program'
import { LineReader, MAX_LINE } from './line-reader'
import { serverProgram } from './server-program'

const LOG_LINES = 200
const MAX_LOG_LINE = 500
const MAX_WAITING = 100
const STOP_GRACE_MS = 2000

interface Call {
  complete(result: unknown): void
  fail(message: string): void
}

/** Speaks to a plugin's server: in lines of JSON, over its standard input and output. */
export class PluginServer {
  private program: Promise<Program> | null = null
  /** So many characters were written that it has not taken yet. */
  private unread = 0
  private lastId = 0
  private readonly calls = new Map<number, Call>()
  private readonly logLines: string[] = []

  constructor(
    private readonly entry: string,
    private readonly folder: string,
    private readonly env: NodeJS.ProcessEnv,
    /** It ended, and nobody had asked for that. */
    private readonly onExit: (why: string) => void,
  ) {}

  get running(): boolean {
    return this.program !== null
  }

  /** The last that it printed besides its answers. Lines of Orvane's own begin with "[app]". */
  get log(): string[] {
    return [...this.logLines]
  }

  start(): void {
    if (!this.program) void this.run()
  }

  private async run(): Promise<void> {
    const toLog = (line: string) => this.addToLog(line)
    const output = new LineReader(line => this.takeLine(line), toLog)
    const errors = new LineReader(toLog, toLog)
    const call = serverProgram(this.entry, this.folder, this.env)
    const program = startProgram(call, { stdout: output.hear, stderr: errors.hear })
    this.program = program
    this.unread = 0
    let why = 'could not start'
    try {
      const { ended } = await program
      const { status, signal } = await ended
      why = signal ? `stopped by ${signal}` : `exited with code ${status ?? '?'}`
      output.end()
      errors.end()
      if (this.program === program) this.addToLog(`[app] ${why}`)
    } catch (error) {
      this.addToLog(`[app] could not start: ${(error as Error).message}`)
    }
    // Otherwise, somebody stopped it.
    if (this.program !== program) return
    this.program = null
    this.failCalls(`the plugin's server ${why}`)
    this.onExit(why)
  }

  /** Ends it with all that it has started, at once or after it had time to do so itself. */
  async stop(now = false): Promise<void> {
    const starting = this.program
    this.program = null
    this.failCalls("the plugin's server was stopped")
    const program = await starting?.catch(() => null)
    if (!program) return
    program.kill(now ? 'SIGKILL' : 'SIGTERM')
    const timer = setTimeout(() => program.kill('SIGKILL'), STOP_GRACE_MS)
    timer.unref()
    await program.ended.catch(() => {})
    clearTimeout(timer)
  }

  /** Answers what the server answers; fails with a sentence. */
  call(method: string, params: unknown, timeoutMs: number): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const fail = (message: string) => reject(new Error(message))
      const { program } = this
      if (!program) return fail("the plugin's server is not running")
      const id = this.lastId + 1
      const line = JSON.stringify({ id, method, params: params ?? null })
      if (line.length > MAX_CALL_CHARS) return fail(CALL_TOO_LARGE)
      // It may not even read them.
      if (this.calls.size >= MAX_WAITING || this.unread > MAX_LINE)
        return fail("the plugin's server has too many calls to answer")
      this.lastId = id
      const timer = setTimeout(() => {
        this.calls.delete(id)
        fail(`"${method}" did not answer in ${Math.round(timeoutMs / 100) / 10}s`)
      }, timeoutMs)
      const settle =
        <Answer>(answer: (value: Answer) => void) =>
        (value: Answer) => {
          clearTimeout(timer)
          this.calls.delete(id)
          answer(value)
        }
      this.calls.set(id, { complete: settle(resolve), fail: settle(fail) })
      void this.write(program, `${line}\n`)
    })
  }

  private async write(starting: Promise<Program>, text: string): Promise<void> {
    this.unread += text.length
    const program = await starting.catch(() => null)
    await program?.write(text)
    if (this.program === starting) this.unread -= text.length
  }

  private takeLine(line: string): void {
    // Without anybody who waits, not even a flood of long lines has to be understood.
    const reply = this.calls.size > 0 && line.length <= MAX_LINE ? parseRecord(line) : null
    const call = this.calls.get(reply?.['id'] as number)
    if (!reply || !call) this.addToLog(line)
    else if (isNothing(reply['error'])) call.complete(reply['result'] ?? null)
    else call.fail(messageOf(reply['error']).slice(0, MAX_LOG_LINE))
  }

  private failCalls(message: string): void {
    for (const call of this.calls.values()) call.fail(message)
  }

  private addToLog(line: string): void {
    this.logLines.push(beginning(line, MAX_LOG_LINE))
    if (this.logLines.length > LOG_LINES) this.logLines.shift()
  }
}

const isNothing = (value: unknown) => value === undefined || value === null

const messageOf = (error: unknown) =>
  isRecord(error) && typeof error['message'] === 'string' ? error['message'] : String(error)
