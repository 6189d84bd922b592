import { deflateRawSync } from 'node:zlib'
import type { DevtoolsSession } from './devtools-pipe'
import type { LongTexts } from './long-texts'
import {
  BYTES_AHEAD,
  decodeText,
  encodeMessage,
  fromBase64,
  LAST_PIECE,
  MORE_FOLLOWS,
  PIECE_LENGTH,
} from './message-text'
import { TextStreams } from './text-streams'

/** A message on its way to the page. */
interface Message {
  /** "strings" are the message as they are; "text" is the whole message as one JSON text. */
  kind: 'strings' | 'text'
  values: string[]
  texts: string[]
}

interface PageListener {
  message(message: unknown[]): void
  /** The page hung and missed texts of a stream; it has answered again. */
  streamGap(head: string[]): void
  /** The page wants an address opened outside. */
  openOutside(address: string): void
}

/** Longer messages travel packed. */
const LONGEST_UNPACKED = 8 * 1024

/** The main process's end of the ordered message channel to a window's page. */
export class PageChannel {
  private session: DevtoolsSession | null = null
  /** The page's own world, as opposed to those of its frames and of our scripts. */
  private pageContext: number | undefined
  /** The page's receiving function: held by id, or being fetched while messages wait. */
  private receiver: string | undefined
  private waiting: { message: Message; taken(): void }[] | null = null
  /** Called when the page answers, or when it is gone: a crashed page answers nothing. */
  private readonly untaken = new Set<() => void>()
  private unfinishedText: string[] = []
  private bytesAhead: Uint8Array[] = []
  private readonly streams: TextStreams

  constructor(
    private readonly listener: PageListener,
    private readonly longTexts: LongTexts,
    /** Of the window's own page. No other is heard. */
    private readonly origin: string,
  ) {
    this.streams = new TextStreams(
      (head, texts, taken) => this.pass({ kind: 'strings', values: head, texts }, taken),
      head => listener.streamGap(head),
    )
  }

  /** To be called before the page loads. `script` is the page's end of the channel. */
  async attach(session: DevtoolsSession, frameId: string, script: string): Promise<void> {
    this.session = session
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (!context.auxData?.isDefault || context.auxData.frameId !== frameId) return
      this.pageContext = context.origin === this.origin ? context.id : undefined
    })
    session.on('Runtime.bindingCalled', ({ name, executionContextId, payload }) => {
      // Frames of the same process could call this too; only the page itself is heard.
      if (name === '__orvaneSend' && executionContextId === this.pageContext) this.hear(payload)
    })
    await Promise.all([
      session.send('Runtime.addBinding', { name: '__orvaneSend' }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
    ])
  }

  /**
   * Sends one message; a window without a page hears nothing. Calls `taken` once the page has dealt with it, or
   * will never do so.
   */
  post(message: unknown[], taken: () => void = () => {}): void {
    this.streams.flush()
    this.pass({ kind: 'text', values: [], texts: [encodeMessage(message)] }, taken)
  }

  /**
   * Sends one more text of a stream, in the parts it came in. `head` names the stream, and comes before the text in the
   * message. What `canRest` comes later, but before any other message.
   */
  stream(head: string[], texts: string[], taken: () => void, canRest?: boolean): void {
    this.streams.add(head, texts, taken, canRest)
  }

  /** The page is gone or makes room for another. */
  forgetPage(): void {
    this.receiver = undefined
    for (const { taken } of this.waiting ?? []) taken()
    this.waiting = null
    this.unfinishedText = []
    this.bytesAhead = []
    for (const taken of [...this.untaken]) taken()
    this.streams.flush()
  }

  private pass(message: Message, taken: () => void): void {
    if (this.waiting) this.waiting.push({ message, taken })
    else if (this.receiver) this.tell(this.receiver, message, taken)
    else taken()
  }

  private hear(payload: string): void {
    if (payload.startsWith(BYTES_AHEAD)) {
      this.bytesAhead.push(fromBase64(payload.slice(BYTES_AHEAD.length)))
      return
    }
    if (payload.startsWith(MORE_FOLLOWS)) {
      this.unfinishedText.push(payload.slice(MORE_FOLLOWS.length))
      return
    }
    const isInPieces = payload.startsWith(LAST_PIECE)
    const text = isInPieces ? this.unfinishedText.join('') + payload.slice(LAST_PIECE.length) : payload
    this.unfinishedText = []
    const message = decodeText(text, pieces => Buffer.concat(this.bytesAhead.splice(0, pieces))) as unknown[]
    if (message[0] === 'platform:ready') this.findReceiver()
    else if (message[0] === 'platform:file') this.answerDroppedFile(message[1] as number)
    else if (message[0] === 'platform:open') this.listener.openOutside(message[1] as string)
    else this.listener.message(message)
  }

  private findReceiver(): void {
    // Messages may still wait for the page that stood here before.
    this.forgetPage()
    const waiting: NonNullable<PageChannel['waiting']> = []
    this.waiting = waiting
    const expression =
      '(() => { const it = window.__orvaneReceiver; delete window.__orvaneReceiver; return it })()'
    this.session!.send('Runtime.evaluate', { expression, contextId: this.pageContext })
      .then(({ result }) => {
        // A newer page may have taken this one's place.
        if (this.waiting !== waiting) return
        this.receiver = result.objectId
        this.waiting = null
        for (const { message, taken } of waiting) this.pass(message, taken)
      })
      .catch(() => {
        if (this.waiting === waiting) this.forgetPage()
      })
  }

  /** Tells the page the values and, after them, one more that may be long. `texts` are the parts of that one. */
  private tell(receiver: string, { kind, values, texts }: Message, taken: () => void): void {
    const length = texts.reduce((sum, text) => sum + text.length, 0)
    if (length <= LONGEST_UNPACKED) {
      this.call(receiver, [kind, '', ...values, texts.join('')], taken)
      return
    }
    if (kind === 'text' && isPicture(texts)) {
      this.callToFetch(receiver, texts.join(''), taken)
      return
    }
    // Of what the way costs, packing saves far more than it takes: terminal output shrinks to a sixth.
    const packed = pack(texts, length)
    let start = 0
    for (; packed.length - start > PIECE_LENGTH; start += PIECE_LENGTH) {
      this.call(receiver, ['piece', packed.slice(start, start + PIECE_LENGTH)], () => {})
    }
    this.call(receiver, [kind, packed.slice(start), ...values], taken)
  }

  /** What doesn't shrink would hold up the page for seconds, in thousands of pieces. */
  private callToFetch(receiver: string, text: string, taken: () => void): void {
    const address = this.longTexts.offer(text)
    this.call(receiver, ['fetch', address], () => {
      this.longTexts.forget(address)
      taken()
    })
  }

  private call(receiver: string, values: string[], taken: () => void): void {
    const settle = () => {
      if (this.untaken.delete(settle)) taken()
    }
    this.untaken.add(settle)
    this.session!.send('Runtime.callFunctionOn', {
      objectId: receiver,
      functionDeclaration: 'function (...values) { return this(...values) }',
      arguments: values.map(value => ({ value })),
      awaitPromise: true,
      silent: true,
    })
      .then(({ exceptionDetails: failure }) => {
        if (!failure) return
        console.error(
          `[window] The page failed on a message: ${failure.exception?.description ?? failure.text}`,
        )
      })
      // The page this was meant for has gone.
      .catch(() => {})
      .finally(settle)
  }

  private async answerDroppedFile(id: number): Promise<void> {
    const session = this.session!
    const objectId = this.receiver
    const onReceiver = (functionDeclaration: string, ...values: unknown[]) =>
      session.send('Runtime.callFunctionOn', {
        objectId,
        functionDeclaration,
        arguments: values.map(value => ({ value })),
      })
    let path = ''
    try {
      const { result } = await onReceiver('function (id) { return this.droppedFile(id) }', id)
      path = (await session.send('DOM.getFileInfo', { objectId: result.objectId! })).path
    } catch (error) {
      console.error('[window] A dropped file has no path:', error)
    }
    await onReceiver('function (id, path) { this.answerFile(id, path) }', id, path).catch(() => {})
  }
}

/** Memory that is used again costs far less than new memory for every message. */
const scratch = Buffer.allocUnsafeSlow(8 * 1024 * 1024)
const MOST_BYTES_PER_CHARACTER = 3

/** None of the texts ends within a character. */
function pack(texts: string[], length: number): string {
  const fits = length * MOST_BYTES_PER_CHARACTER <= scratch.length
  const bytes = fits ? scratch : Buffer.allocUnsafe(length * MOST_BYTES_PER_CHARACTER)
  let end = 0
  for (const text of texts) end += bytes.write(text, end)
  return deflateRawSync(bytes.subarray(0, end), { level: 1 }).toString('base64')
}

/** What a message with a picture goes on with after its head. */
const PACKED_BYTES = /^[\w+/]+$/

/** Bytes that are packed already. */
function isPicture([first = '']: string[]): boolean {
  const sample = first.slice(200, 1200)
  return sample.length === 1000 && PACKED_BYTES.test(sample)
}
