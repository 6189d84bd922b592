import { randomBytes } from 'node:crypto'
import { Readable } from 'node:stream'
import { APP_ORIGIN } from './addresses'
import { notFound, type PageAnswer, type PageRequest } from './page-files'

const PLACE = `${APP_ORIGIN}/texts/`

/** Texts that a page fetches, each under a secret that only it is told. */
export class LongTexts {
  private readonly texts = new Map<string, string>()

  /** Where the text is found until `forget` is called with that address. */
  offer(text: string): string {
    const address = PLACE + randomBytes(24).toString('hex')
    this.texts.set(address, text)
    return address
  }

  forget(address: string): void {
    this.texts.delete(address)
  }

  /** Undefined for what is asked for elsewhere. */
  answer({ address }: PageRequest): PageAnswer | undefined {
    if (!address.startsWith(PLACE)) return
    const text = this.texts.get(address)
    if (text === undefined) return notFound()
    const headers = { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' }
    return { status: 200, headers, body: Readable.from(encodeInSteps(text)) }
  }
}

const STEP = 256 * 1024

/** The terminals go on between the steps. */
function* encodeInSteps(text: string): Generator<Buffer> {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + STEP
    // Never within a character.
    if (/[\uD800-\uDBFF]/.test(text[end - 1] ?? '')) end++
    yield Buffer.from(text.slice(start, end))
  }
}
