import type { Readable, Writable } from 'node:stream'

type Params = Record<string, unknown>
/** What the browser answers or reports: its own documents describe the fields of each method. */
// biome-ignore lint/suspicious/noExplicitAny: typing the whole protocol would take more lines than the layer has.
export type DevtoolsRecord = Record<string, any>
export type DevtoolsListener = (params: DevtoolsRecord) => void

interface PendingCommand {
  method: string
  resolve(result: DevtoolsRecord): void
  reject(error: Error): void
}

/**
 * The DevTools protocol over the browser's pipe: JSON messages, each ended by a NUL byte.
 *
 * Written by hand because it is the path of every key and every byte of terminal output, and because page
 * scripts must be in place before a new frame runs, which needs every attached target held until we let go.
 */
export class DevtoolsPipe {
  private nextId = 1
  private readonly pending = new Map<number, PendingCommand>()
  private readonly listeners = new Map<string, Set<DevtoolsListener>>()
  private unfinished: Buffer[] = []
  private closed = false

  constructor(
    private readonly output: Writable,
    input: Readable,
    private readonly onClosed: () => void,
  ) {
    input.on('data', (chunk: Buffer) => this.read(chunk))
    input.on('close', () => this.close())
    input.on('error', () => this.close())
    output.on('error', () => this.close())
  }

  /** Sends a command to the browser itself, or to the page or frame of a session. */
  send(method: string, params: Params = {}, sessionId?: string): Promise<DevtoolsRecord> {
    if (this.closed) return Promise.reject(new Error(`${method}: the browser has ended`))
    const id = this.nextId++
    return new Promise((resolve, reject) => {
      this.pending.set(id, { method, resolve, reject })
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  /** Hears one kind of event of one session (or of the browser itself); answers a function that ends this. */
  on(method: string, sessionId: string | undefined, listener: DevtoolsListener): () => void {
    const key = eventKey(method, sessionId)
    const listeners = this.listeners.get(key) ?? new Set()
    this.listeners.set(key, listeners)
    listeners.add(listener)
    return () => {
      listeners.delete(listener)
      if (listeners.size === 0) this.listeners.delete(key)
    }
  }

  private read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end)
      const text =
        this.unfinished.length === 0 ? last.toString() : Buffer.concat([...this.unfinished, last]).toString()
      this.unfinished = []
      start = end + 1
      this.handle(JSON.parse(text))
    }
    if (start < chunk.length) this.unfinished.push(chunk.subarray(start))
  }

  private handle(message: DevtoolsRecord): void {
    if (message.id === undefined) {
      for (const listener of [...(this.listeners.get(eventKey(message.method, message.sessionId)) ?? [])]) {
        listener(message.params)
      }
      return
    }
    const command = this.pending.get(message.id)
    this.pending.delete(message.id)
    if (message.error) command?.reject(new Error(`${command.method}: ${message.error.message}`))
    else command?.resolve(message.result)
  }

  private close(): void {
    if (this.closed) return
    this.closed = true
    for (const { method, reject } of this.pending.values())
      reject(new Error(`${method}: the browser has ended`))
    this.pending.clear()
    this.onClosed()
  }
}

const eventKey = (method: string, sessionId: string | undefined) => `${sessionId ?? ''} ${method}`
