import { CALL_TOO_LARGE, MAX_CALL_CHARS } from '../../../shared/plugins/panel-messages'
import { beginning } from '../../beginning'
import { isRecord, parseRecord } from '../../disk/json-record'
import { MAX_LINE, readLines } from './lines'
import { type ServerProcess, startServerProcess } from './server-process'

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
  private process: ServerProcess | null = null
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
    return this.process !== null
  }

  /** The last that it printed besides its answers. Lines of Orvane's own begin with "[app]". */
  get log(): string[] {
    return [...this.logLines]
  }

  start(): void {
    if (!this.process) void this.run()
  }

  private async run(): Promise<void> {
    let why = 'could not start'
    let server: ServerProcess | null = null
    try {
      server = startServerProcess(this.entry, this.folder, this.env)
      this.process = server
      const toLog = (line: string) => this.addToLog(line)
      const read = Promise.all([
        readLines(server.output, line => this.takeLine(line), toLog),
        readLines(server.errors, toLog, toLog),
      ])
      why = await server.ended
      await read
    } catch (error) {
      this.addToLog(`[app] could not start: ${(error as Error).message}`)
    }
    // Somebody stopped it.
    if (this.process !== server) return
    this.process = null
    this.failCalls(`the plugin's server ${why}`)
    if (server) this.addToLog(`[app] ${why}`)
    this.onExit(why)
  }

  /** Ends it with all that it has started, at once or after it had time to do so itself. */
  async stop(now = false): Promise<void> {
    const server = this.process
    if (!server) return
    this.process = null
    this.failCalls("the plugin's server was stopped")
    server.input.end()
    server.signal(now ? 'SIGKILL' : 'SIGTERM')
    const timer = setTimeout(() => server.signal('SIGKILL'), STOP_GRACE_MS)
    timer.unref()
    await server.ended.catch(() => {})
    clearTimeout(timer)
  }

  /** Answers what the server answers; fails with a sentence. */
  call(method: string, params: unknown, timeoutMs: number): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const fail = (message: string) => reject(new Error(message))
      const input = this.process?.input
      if (!input) return fail("the plugin's server is not running")
      const id = this.lastId + 1
      const line = JSON.stringify({ id, method, params: params ?? null })
      if (line.length > MAX_CALL_CHARS) return fail(CALL_TOO_LARGE)
      // It may not even read them.
      if (this.calls.size >= MAX_WAITING || input.writableLength > MAX_LINE)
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
      input.write(`${line}\n`)
    })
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
