import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Listener = (params: unknown) => void

interface PendingCommand {
  method: string
  sessionId: string | undefined
  resolve(result: unknown): void
  reject(error: Error): void
}

type Incoming =
  | { id: number; result: unknown; error?: { message: string } }
  | { id?: undefined; method: string; params: unknown; sessionId?: string }

/**
 * The DevTools protocol over the browser's pipe: JSON messages, each ended by a NUL byte.
 *
 * Written by hand because it is the path of every key and every byte of terminal output, and because page
 * scripts must be in place before a new frame runs, which needs every attached target held until we let go.
 */
export class DevtoolsPipe {
  private nextId = 1
  private readonly pending = new Map<number, PendingCommand>()
  private readonly listeners = new Map<string, Set<Listener>>()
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

  /** `body` is one more parameter, which is sent as it is: to look for what JSON must escape takes its time. */
  send(method: string, params: unknown = {}, sessionId?: string, body?: Uint8Array): Promise<unknown> {
    if (this.closed) return Promise.reject(new Error(`${method}: the browser has ended`))
    const id = this.nextId++
    return new Promise((resolve, reject) => {
      this.pending.set(id, { method, sessionId, resolve, reject })
      const message = JSON.stringify({ id, method, sessionId, params })
      if (!body) {
        this.output.write(`${message}\0`)
        return
      }
      this.output.write(`${message.slice(0, -2)},"body":"`)
      this.output.write(body)
      this.output.write('"}}\0')
    })
  }

  on(method: string, sessionId: string | undefined, listener: Listener): () => void {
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

  private handle(message: Incoming): void {
    if (message.id === undefined) {
      for (const listener of [...(this.listeners.get(eventKey(message.method, message.sessionId)) ?? [])]) {
        try {
          listener(message.params)
        } catch (error) {
          // Thrown on, it would take all messages with it that arrived together with this one.
          console.error(`[browser] ${message.method} was not dealt with:`, error)
        }
      }
      if (message.method === 'Target.detachedFromTarget')
        this.forget((message.params as Protocol.Target.DetachedFromTargetEvent).sessionId)
      return
    }
    const command = this.pending.get(message.id)
    this.pending.delete(message.id)
    if (message.error) command?.reject(new Error(`${command.method}: ${message.error.message}`))
    else command?.resolve(message.result)
  }

  /** The page or frame is gone, and the browser answers nothing for it any more. */
  private forget(sessionId: string): void {
    for (const [id, command] of this.pending) {
      if (command.sessionId !== sessionId) continue
      this.pending.delete(id)
      command.reject(new Error(`${command.method}: the page is gone`))
    }
    for (const key of this.listeners.keys()) if (key.startsWith(`${sessionId} `)) this.listeners.delete(key)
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

/** The way to the browser itself, or to one page or frame in it. */
export class DevtoolsSession {
  constructor(
    private readonly pipe: DevtoolsPipe,
    private readonly id?: string,
  ) {}

  /** Another page or frame of the same browser. */
  of(sessionId: string): DevtoolsSession {
    return new DevtoolsSession(this.pipe, sessionId)
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    return this.pipe.send(method, params, this.id) as Promise<Commands[Method]['returnType']>
  }

  /** Answers a request that waits in the browser, with a body in base64. */
  async fulfil(params: Protocol.Fetch.FulfillRequestRequest, body: Uint8Array): Promise<void> {
    await this.pipe.send('Fetch.fulfillRequest', params, this.id, body)
  }

  /** Hears one kind of event; answers a function that ends this. */
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name][0]) => void): () => void {
    return this.pipe.on(name, this.id, listener as Listener)
  }
}

const eventKey = (method: string, sessionId: string | undefined) => `${sessionId ?? ''} ${method}`
