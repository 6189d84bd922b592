import { PHONE_CLOSE_CODES } from '../../../../shared/phone/api'
import { socketUrl } from './client'
import { noteDisconnected } from './disconnected'
import { onAnswer, onConnectionReturn, tellAnswer } from './page-return'
import { reconnectDelay } from './repeating'

/** A line that died without a word is noticed later than this. */
const SILENT_MS = 5000

/** Whoever is refused, while others are answered, doesn't ask more often. */
const RETRY_MS = 1000

interface LiveSocketOptions {
  /** Whoever lost a connection that was good for so long is back at once. */
  stableMs: number
  /** A connection begins; what was sent on an earlier one may be lost. */
  onOpening?(isFirst: boolean): void
  onOpen?(): void
  onMessage(message: unknown): void
  onClosed?(): void
}

/** A connection to the Mac that comes back by itself, as often as it is lost, until it is ended. */
export class LiveSocket {
  private socket: WebSocket | null = null
  private timer: ReturnType<typeof setTimeout> | undefined
  private retries = 0
  private goodSince: number | null = null
  private begunAt: number | null = null
  /** Something is coming on this one. */
  private isHearing = false
  private readonly stopListening: () => void

  constructor(
    private readonly path: string,
    private readonly options: LiveSocketOptions,
  ) {
    const stopReturns = onConnectionReturn((wasAway, isAnswering) => {
      if (this.timer === undefined && (!wasAway || (isAnswering && this.isNewOrAlive))) return
      this.renew()
    })
    const stopAnswers = onAnswer(() => {
      if (this.timer !== undefined && Date.now() - this.begunAt! >= RETRY_MS) this.renew()
    })
    this.stopListening = () => {
      stopReturns()
      stopAnswers()
    }
  }

  get isOpen(): boolean {
    return this.socket?.readyState === WebSocket.OPEN
  }

  /** Opens a new connection at once, in place of the one that there may be. */
  renew(): void {
    this.drop()
    this.options.onOpening?.(this.begunAt === null)
    this.begunAt = Date.now()
    const socket = new WebSocket(socketUrl(this.path))
    this.socket = socket
    socket.onopen = () => this.options.onOpen?.()
    socket.onmessage = ({ data }) => {
      const message = parse(data)
      if (message === null) return
      this.isHearing = true
      tellAnswer()
      this.isHearing = false
      this.options.onMessage(message)
    }
    socket.onclose = ({ code }) => {
      if (code === PHONE_CLOSE_CODES.revoked) noteDisconnected()
      this.closed()
    }
  }

  /** Answers whether there was a connection to send it on. */
  send(message: object): boolean {
    if (!this.isOpen) return false
    this.socket!.send(JSON.stringify(message))
    return true
  }

  /** From now on the connection does what it is for. */
  noteGood(): void {
    this.goodSince ??= Date.now()
  }

  end(): void {
    this.stopListening()
    this.drop()
  }

  /** It can't be one of those that died when the Mac fell silent. */
  private get isNewOrAlive(): boolean {
    return this.isHearing || (this.begunAt !== null && Date.now() - this.begunAt < SILENT_MS)
  }

  private closed(): void {
    const isStable = this.goodSince !== null && Date.now() - this.goodSince >= this.options.stableMs
    if (isStable) this.retries = 0
    this.socket = null
    this.goodSince = null
    this.timer = setTimeout(() => this.renew(), reconnectDelay(this.retries++))
    this.options.onClosed?.()
  }

  /** What the old connection still has to say reaches nobody. */
  private drop(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    this.goodSince = null
    const { socket } = this
    this.socket = null
    if (!socket) return
    socket.onopen = socket.onmessage = socket.onclose = null
    socket.close()
  }
}

function parse(text: unknown): unknown {
  try {
    return JSON.parse(String(text))
  } catch {
    return null
  }
}
