import { EventEmitter } from 'node:events'
import { CONTRACT } from '../bridge/contract'
import type {
  Broadcast,
  Caller,
  EventArgs,
  EventName,
  NoticeName,
  RequestName,
  WindowRequests,
} from '../bridge/types'
import type { AppWindow } from '../platform/app-window'
import type { WindowLayer } from '../platform/windows'
import { checkPageInput } from './page-inputs'

type Handler = (caller: Caller, ...args: never[]) => unknown

/** Answers the requests of the pages and sends them events. One for all windows. */
export class WindowMessages implements WindowRequests {
  /** A page is gone, or another one took its place: what it asked for goes with it. */
  readonly pages = new EventEmitter<{ gone: [pageId: number] }>()
  private readonly handlers = new Map<string, Handler>()
  private readonly listeners = new Map<string, Handler>()

  constructor(private readonly windows: WindowLayer) {}

  readonly handle: WindowRequests['handle'] = (name, handler) => {
    if (this.handlers.has(name)) throw new Error(`${name} has a handler already`)
    this.handlers.set(name, handler as unknown as Handler)
  }

  readonly listen: WindowRequests['listen'] = (name, listener) => {
    if (this.listeners.has(name)) throw new Error(`${name} has a listener already`)
    this.listeners.set(name, listener as unknown as Handler)
  }

  /** Fails, by their names, while pages could ask for what nobody answers. */
  checkComplete(): void {
    const missing = Object.entries(CONTRACT).flatMap(([name, { kind }]) => {
      if (kind === 'request') return this.handlers.has(name) ? [] : [name]
      return kind !== 'notice' || this.listeners.has(name) ? [] : [name]
    })
    if (missing.length > 0) throw new Error(`Nothing handles what pages send: ${missing.join(', ')}`)
  }

  readonly broadcast: Broadcast = (event, ...args) => {
    for (const window of this.windows.all()) window.post(['event', event, ...args])
  }

  /** Sends an event to every window but one, which knows already. */
  tellOthers<Event extends EventName>(
    pageId: number | undefined,
    event: Event,
    ...args: EventArgs<Event>
  ): void {
    for (const window of this.windows.all()) if (window.id !== pageId) window.post(['event', event, ...args])
  }

  /** Sends an event to one page, if it is still there. */
  tell<Event extends EventName>(pageId: number, event: Event, ...args: EventArgs<Event>): void {
    const window = this.windows.all().find(({ id }) => id === pageId)
    window?.post(['event', event, ...args])
  }

  /**
   * Sends an event to every window; `taken` is called once all of them have dealt with it. It comes later to the pages in which
   * it `canRest`.
   */
  deliver(
    event: EventName,
    key: string,
    texts: string[],
    taken: () => void,
    canRest: (pageId: number) => boolean,
  ): void {
    const windows = this.windows.all()
    let open = windows.length
    if (open === 0) taken()
    for (const window of windows) {
      const settle = () => {
        if (--open === 0) taken()
      }
      window.stream(['event', event, key], texts, settle, canRest(window.id))
    }
  }

  /** Hears the page of a new window. */
  attend(window: AppWindow): void {
    const caller: Caller = { pageId: window.id }
    window.on('message', ([kind, ...rest]) => {
      if (kind === 'request') this.answer(window, caller, rest as [number, RequestName, ...never[]])
      else if (kind === 'notice') this.hear(caller, rest as [NoticeName, ...never[]])
    })
    for (const end of ['navigated', 'gone', 'closed'] as const) {
      window.on(end, () => this.pages.emit('gone', caller.pageId))
    }
    window.on('stream-gap', ([, , id]) => window.post(['event', 'terminalGap' satisfies EventName, id]))
  }

  private async answer(
    window: AppWindow,
    caller: Caller,
    [id, name, ...args]: [number, RequestName, ...never[]],
  ) {
    try {
      const handler = this.handlers.get(name)
      if (!handler) throw new Error(`"${name}" is no request`)
      checkPageInput(name, args)
      window.post(['answer', id, await handler(caller, ...args)])
    } catch (error) {
      window.post(['failure', id, error instanceof Error ? error.message : String(error)])
    }
  }

  private hear(caller: Caller, [name, ...args]: [NoticeName, ...never[]]) {
    try {
      checkPageInput(name, args)
      this.listeners.get(name)?.(caller, ...args)
    } catch (error) {
      console.error(`[window] ${name} failed:`, error)
    }
  }
}
