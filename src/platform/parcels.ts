import { randomUUID } from 'node:crypto'
import { APP_ORIGIN } from './addresses'
import { MORE_FOLLOWS, PIECE_LENGTH } from './message-text'

/** With longer answers the browser gets several times slower. */
const PARCEL_LENGTH = 256 * 1024

interface Parcel {
  address: string
  /** One message each, or a piece of one. */
  lines: string[]
  length: number
  taken: (() => void)[]
}

/**
 * Long messages reach a page several times faster when it fetches them than as part of a call. The page is told where
 * a parcel lies; what is sent until it comes for it goes into the same one.
 */
export class Parcels {
  private readonly waiting = new Map<string, Parcel>()
  private open: Parcel | null = null

  /** `announce` tells the page of a parcel, and calls `dealt` when all that was in it has been dealt with. */
  constructor(private readonly announce: (address: string, dealt: () => void) => void) {}

  /** Whatever is sent now must go into a parcel, or it would overtake what lies there. */
  get isOpen(): boolean {
    return this.open !== null
  }

  add(message: string, taken: () => void): void {
    let start = 0
    while (message.length - start > PIECE_LENGTH) {
      let end = start + PIECE_LENGTH
      // Half a character would not survive the way.
      if (/[\uD800-\uDBFF]/.test(message.charAt(end - 1))) end--
      this.put(MORE_FOLLOWS + message.slice(start, end))
      start = end
    }
    this.put(message.slice(start)).taken.push(taken)
  }

  /** The page comes for a parcel. */
  collect(address: string): string | null {
    const parcel = this.waiting.get(address)
    if (!parcel) return null
    this.close(parcel)
    return parcel.lines.join('\n')
  }

  private put(line: string): Parcel {
    if (!this.open || this.open.length + line.length > PARCEL_LENGTH) this.open = this.prepare()
    this.open.lines.push(line)
    this.open.length += line.length
    return this.open
  }

  private prepare(): Parcel {
    const parcel: Parcel = {
      address: `${APP_ORIGIN}/parcel/${randomUUID()}`,
      lines: [],
      length: 0,
      taken: [],
    }
    this.waiting.set(parcel.address, parcel)
    this.announce(parcel.address, () => {
      this.close(parcel)
      for (const taken of parcel.taken) taken()
    })
    return parcel
  }

  private close(parcel: Parcel): void {
    this.waiting.delete(parcel.address)
    if (this.open === parcel) this.open = null
  }
}
