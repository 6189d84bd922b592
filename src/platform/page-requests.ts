import { randomUUID } from 'node:crypto'
import { Readable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import {
  APP_ORIGIN,
  fromBrowserAddress,
  NEW_WINDOW_ORIGIN,
  OWN_ADDRESSES,
  schemeOf,
  toBrowserAddress,
} from './addresses'
import type { DevtoolsSession } from './devtools-pipe'
import { LargeAnswers } from './large-answers'
import { notFound, Packed, type PackedAnswer, type PageAnswer, type PageRequest } from './page-files'

export type AddressHandler = (request: PageRequest) => Promise<PageAnswer | PackedAnswer> | PageAnswer

/** A new window's first request, which waits for an answer. */
export interface FirstRequest {
  /** The window's own. */
  targetId: string
  /** Missing when it came with its browser: such a window waits without having asked us for anything. */
  answer?(answer: Answer): Promise<void>
}

/** The page was loaded anew or closed meanwhile, or its browser has ended. */
const NOBODY_WAITS = /Invalid InterceptionId|the browser has ended/

type Answer = Omit<PageAnswer, 'body'> & { body: Uint8Array | string | Packed }

/** Answers what pages and their frames ask for at our own addresses, and decides which others they may go to. */
export class PageRequests {
  private readonly schemes = new Map<string, AddressHandler>()
  /** The frames that show one of our schemes, by frame id. */
  private readonly schemeFrames = new Map<string, string>()
  /** New windows that have not asked for anything yet, by the address that they will ask for. */
  private readonly newWindows = new Map<string, (request: Required<FirstRequest>) => void>()
  private readonly largeAnswers = new LargeAnswers()

  constructor(
    /** Answers the application's own pages. */
    private readonly pages: AddressHandler,
    /** Of the window whose page wants to leave the application; undefined where the frame is none of these. */
    private readonly openOutside: (frameId: string) => ((address: string) => void) | undefined,
  ) {}

  /** Serves "orvane-…" addresses. Frames of the scheme stay on it: they cannot navigate elsewhere. */
  registerScheme(scheme: string, handler: AddressHandler): void {
    this.schemes.set(scheme, handler)
  }

  async attach(browser: DevtoolsSession): Promise<void> {
    this.schemeFrames.clear()
    // A frame of another site is a target of its own, under the frame's id.
    browser.on('Target.targetDestroyed', ({ targetId }) => this.schemeFrames.delete(targetId))
    browser.on('Fetch.requestPaused', event => {
      this.answer(browser, event).catch(error => {
        if (!NOBODY_WAITS.test(error.message))
          console.error(`[window] ${event.request.url} could not be answered:`, error)
      })
    })
    await browser.send('Fetch.enable', {
      patterns: [
        ...OWN_ADDRESSES.map(urlPattern => ({ urlPattern })),
        { urlPattern: '*', resourceType: 'Document' },
      ],
    })
  }

  /** An address for a new window to begin with, and the request for it once that comes. */
  expectWindow(): { address: string; asked: Promise<Required<FirstRequest>> } {
    const address = `${NEW_WINDOW_ORIGIN}/?${randomUUID()}`
    return { address, asked: new Promise(resolve => this.newWindows.set(address, resolve)) }
  }

  private async answer(browser: DevtoolsSession, event: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, resourceType, frameId } = event
    const answer = (answer: Answer) => fulfil(browser, requestId, answer)
    const newWindow = this.newWindows.get(request.url)
    if (newWindow) {
      this.newWindows.delete(request.url)
      newWindow({ targetId: frameId, answer })
      return
    }
    const address = fromBrowserAddress(request.url)
    if (resourceType === 'Document' && !this.mayNavigate(frameId, address)) {
      // The frame stays as it is, if it is still there.
      await browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {})
      return
    }
    const handler = request.url.startsWith(`${APP_ORIGIN}/`)
      ? this.pages
      : this.schemes.get(schemeOf(address))
    if (!handler && !schemeOf(address).startsWith('orvane-')) {
      await browser.send('Fetch.continueRequest', { requestId })
      return
    }
    const isRead = request.method === 'GET' || request.method === 'HEAD'
    const found = handler && isRead ? await ask(handler, event, address) : notFound()
    if (found.body instanceof Readable) {
      const url = await this.largeAnswers.offer({ ...found, body: found.body })
      await browser.send('Fetch.continueRequest', { requestId, url })
    } else await answer({ ...found, body: request.method === 'HEAD' ? '' : found.body })
  }

  stop(): Promise<void> {
    return this.largeAnswers.stop()
  }

  private mayNavigate(frameId: string, address: string): boolean {
    const openOutside = this.openOutside(frameId)
    if (openOutside) {
      if (address.startsWith(`${APP_ORIGIN}/`)) return true
      openOutside(address)
      return false
    }
    const scheme = schemeOf(address)
    const current = this.schemeFrames.get(frameId)
    if (current) return scheme === current
    if (scheme.startsWith('orvane-')) this.schemeFrames.set(frameId, scheme)
    return true
  }
}

async function ask(
  handler: AddressHandler,
  { request: { method, headers } }: Protocol.Fetch.RequestPausedEvent,
  address: string,
): Promise<PageAnswer | PackedAnswer> {
  try {
    return await handler({ method, address, headers })
  } catch (error) {
    console.error(`[window] ${address} failed:`, error)
    return { ...notFound(), status: 500 }
  }
}

async function fulfil(browser: DevtoolsSession, requestId: string, { status, headers, body }: Answer) {
  const responseHeaders = Object.entries(headers).map(([name, value]) => ({
    name,
    value: toBrowserAddress(value),
  }))
  const { text } = body instanceof Packed ? body : new Packed(body)
  await browser.fulfil({ requestId, responseCode: status, responseHeaders }, text)
}
