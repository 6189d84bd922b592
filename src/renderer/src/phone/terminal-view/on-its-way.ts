import { PHONE_INPUT_FRESH_MS, type PhoneTerminalInput } from '../../../../shared/phone/api'
import { REMEMBERED_MS } from '../requests/repeating'

/** The Mac confirms each input. */
const CONFIRMATION_MS = 5000
/** What takes longer than a moment is seen to be on its way. */
const MOMENT_MS = 1000

interface Sent {
  /** It found no connection. */
  isWaiting: boolean
  /** What the next connection begins with. */
  again: PhoneTerminalInput
  /** In milliseconds since the epoch. */
  at: number
  timers: ReturnType<typeof setTimeout>[]
}

interface Listener {
  /** It takes longer than a moment. */
  onSlow(input: PhoneTerminalInput): void
  /** No connection has come for it in time. */
  onMissed(requestId: string): void
  /** The connection has brought no confirmation. */
  onLost(): void
  /** Nothing is on its way any more. */
  onSettled(): void
}

const isLine = (input: PhoneTerminalInput) => input.type === 'input' && input.enter === true

/** A line isn't typed later: it comes back into its field. It may be a password, too, which nobody keeps. */
const repetition = (input: PhoneTerminalInput): PhoneTerminalInput =>
  isLine(input) ? { type: 'ask', requestId: input.requestId } : input

/**
 * What was sent to a terminal, until the Mac has said what became of it. After a break it is asked again: it types nothing
 * twice, and no key that comes too late.
 */
export class OnItsWay {
  private readonly sent = new Map<string, Sent>()

  constructor(private readonly listener: Listener) {}

  get isEmpty(): boolean {
    return this.sent.size === 0
  }

  has(requestId: string): boolean {
    return this.sent.has(requestId)
  }

  add(input: PhoneTerminalInput): void {
    const again = repetition(input)
    this.sent.set(input.requestId, {
      isWaiting: false,
      again,
      at: Date.now(),
      timers: this.watch(again),
    })
  }

  /** The next connection begins with it, unless that comes too late. */
  wait(input: PhoneTerminalInput): void {
    const { requestId } = input
    const timers = [setTimeout(() => this.miss(), PHONE_INPUT_FRESH_MS)]
    this.sent.set(requestId, { isWaiting: true, again: input, at: Date.now(), timers })
  }

  /** Who typed more behind it meant that for what it would have done. */
  private miss(): void {
    const missed = [...this.sent].flatMap(([requestId, { isWaiting }]) => (isWaiting ? requestId : []))
    for (const requestId of missed) this.listener.onMissed(requestId)
  }

  /** The Mac has told of it. Answers the key that it was, if so. */
  settle(requestId: string): string | null {
    const sent = this.sent.get(requestId)
    this.stopTimers(sent)
    if (this.sent.delete(requestId) && this.isEmpty) this.listener.onSettled()
    return sent?.again.type === 'input' && !isLine(sent.again) ? sent.again.data : null
  }

  settleAll(): void {
    for (const requestId of [...this.sent.keys()]) this.settle(requestId)
  }

  /** The connection is gone. The next one tells. */
  pause(): void {
    for (const [requestId, sent] of [...this.sent]) {
      if (sent.isWaiting) continue
      this.stopTimers(sent)
      // The Mac doesn't know it any more, and nobody scrolls later.
      if (Date.now() - sent.at >= REMEMBERED_MS || sent.again.type === 'wheel') this.settle(requestId)
    }
  }

  /** What to send first on a new connection. */
  again(): PhoneTerminalInput[] {
    return [...this.sent.values()].map(sent => {
      const { again } = sent
      this.stopTimers(sent)
      Object.assign(sent, { isWaiting: false, again: repetition(again) })
      return again
    })
  }

  /** The new connection has brought the screen, and answers from now on. */
  resume(): void {
    for (const sent of this.sent.values()) {
      this.stopTimers(sent)
      sent.timers = this.watch(sent.again)
    }
  }

  private watch(input: PhoneTerminalInput) {
    const { onSlow, onLost } = this.listener
    return [setTimeout(onSlow, MOMENT_MS, input), setTimeout(onLost, CONFIRMATION_MS)]
  }

  private stopTimers(sent: Sent | undefined): void {
    for (const timer of sent?.timers ?? []) clearTimeout(timer)
  }
}
