import { write } from 'node:fs'
import type { IPty } from 'node-pty'

/** For how long a program that takes nothing is left alone, at first and at most. */
const FIRST_PAUSE_MS = 1
const LONGEST_PAUSE_MS = 50

/** What node-pty has on Linux and macOS beside its declared members. */
type OpenPty = IPty & { readonly fd: number; on(event: 'close', listener: () => void): void }

/**
 * What is typed into a pseudo-terminal, in order. node-pty's own `write` would try without a pause for as long as a
 * program doesn't read, and keep a processor busy with it.
 */
export class PtyInput {
  private readonly descriptor: number
  private waiting: Buffer[] = []
  private pause = FIRST_PAUSE_MS
  private timer: NodeJS.Timeout | undefined
  private isClosed = false

  constructor(pty: IPty) {
    const { fd } = pty as OpenPty
    this.descriptor = fd
    // From then on, the number may be that of another file.
    ;(pty as OpenPty).on('close', () => this.close())
  }

  write(text: string): void {
    if (text === '' || this.isClosed) return
    this.waiting.push(Buffer.from(text))
    if (this.waiting.length === 1) this.writeNext()
  }

  /** Forgets what nobody has begun to read, as far as it is of that kind. */
  drop(isUnwanted: (text: string) => boolean): void {
    this.waiting = this.waiting.filter((text, index) => index === 0 || !isUnwanted(text.toString()))
  }

  private close(): void {
    this.isClosed = true
    this.waiting = []
    clearTimeout(this.timer)
  }

  private writeNext(): void {
    const [next] = this.waiting
    if (!next) return
    write(this.descriptor, next, (error, length) => {
      if (this.isClosed) return
      if (error?.code === 'EAGAIN') {
        this.timer = setTimeout(() => this.writeNext(), this.pause)
        this.pause = Math.min(2 * this.pause, LONGEST_PAUSE_MS)
        return
      }
      this.pause = FIRST_PAUSE_MS
      // The program has ended, which is reported by itself.
      if (error) this.waiting = []
      else if (length < next.length) this.waiting[0] = next.subarray(length)
      else this.waiting.shift()
      this.writeNext()
    })
  }
}
