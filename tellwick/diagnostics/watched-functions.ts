/**
 * Each takes the place of one of the page's own functions and answers how to put that back. Somebody else may have put
 * theirs over it meanwhile: then it stays beneath that, and does nothing.
 */

export type ConsoleLevel = 'warn' | 'error' | 'log'

/** Notes that a request begins, and answers what to call when it is over. */
type Begin = (url: string, method: string) => (status: number | null, error?: unknown) => void

/**
 * The counter is shared by both watchers: the one for `fetch` raises it, and the one for request
 * objects reads it.
 */
export function watchRequests(begin: Begin): (() => void)[] {
  let running = 0
  const withinFetch = <Answer>(call: () => Answer): Answer => {
    running++
    // An async call returns at its first await, so the counter is up only while the synchronous
    // part runs. A request object sent by other code during the wait is therefore still noted.
    try {
      return call()
    } finally {
      running--
    }
  }
  // A request object that is sent from inside of `fetch`, as in older browsers, is noted already.
  return [watchFetch(begin, withinFetch), watchRequestObjects(begin, () => running > 0)]
}

function watchFetch(begin: Begin, withinFetch: <Answer>(call: () => Answer) => Answer): () => void {
  const own = globalThis.fetch
  if (typeof own !== 'function') return () => {}
  let isOn = true
  const watched: typeof fetch = async (input, init) => {
    // Code that kept a reference to this function can still call it after the undo, and then gets
    // plain `fetch`.
    if (!isOn) return own(input, init)
    const { url, method } = describeRequest(input, init)
    const ended = begin(url, method)
    try {
      const answer = await withinFetch(() => own(input, init))
      ended(typeof answer?.status === 'number' ? answer.status : null)
      return answer
    } catch (error) {
      // The error is noted and thrown on, so the caller sees the same rejection as without the
      // watcher.
      ended(null, error)
      throw error
    }
  }
  globalThis.fetch = watched
  return () => {
    isOn = false
    if (globalThis.fetch === watched) globalThis.fetch = own
  }
}

/**
 * A string is its own address, a Request has `url` and a URL object has `href`. The method in
 * `init` goes before that of the Request, as in `fetch` itself.
 */
function describeRequest(input: unknown, init?: { method?: unknown }): { url: string; method: string } {
  const { url, href, method } = (input ?? {}) as { url?: unknown; href?: unknown; method?: unknown }
  const address = [input, url, href].find(text => typeof text === 'string')
  const verb = [init?.method, method].find(text => typeof text === 'string')
  return {
    url: (address as string | undefined) ?? textOf(input),
    method: (verb as string | undefined) ?? 'GET',
  }
}

function textOf(value: unknown): string {
  // An object without a prototype, for one, makes String() throw, and that must not stop the
  // page's request.
  try {
    return String(value)
  } catch {
    return ''
  }
}

function watchRequestObjects(begin: Begin, isNested: () => boolean): () => void {
  if (typeof XMLHttpRequest === 'undefined') return () => {}
  const { prototype } = XMLHttpRequest
  const { open, send } = prototype
  // Held weakly, so that a request the page has dropped can still be collected.
  const opened = new WeakMap<XMLHttpRequest, readonly [url: string, method: string]>()
  let isOn = true
  function watchedOpen(this: XMLHttpRequest, ...args: unknown[]) {
    opened.set(this, [textOf(args[1]), textOf(args[0])])
    // The arguments go on exactly as they came: an added undefined in third place would make the
    // request synchronous.
    return Reflect.apply(open, this, args)
  }
  function watchedSend(this: XMLHttpRequest, ...args: unknown[]) {
    const request = opened.get(this)
    if (isOn && request && !isNested()) {
      const ended = begin(...request)
      // A status of 0 means that no answer came, and becomes null. `once` matters because the page
      // may open and send the same object again, which adds a new listener.
      this.addEventListener('loadend', () => ended(this.status || null), { once: true })
    }
    return Reflect.apply(send, this, args)
  }
  prototype.open = watchedOpen as typeof open
  prototype.send = watchedSend as typeof send
  return () => {
    isOn = false
    if (prototype.open === watchedOpen) prototype.open = open
    if (prototype.send === watchedSend) prototype.send = send
  }
}

/**
 * Both the note and the page's own function get the same values, the note first.
 */
export function watchConsole(level: ConsoleLevel, note: (values: readonly unknown[]) => void): () => void {
  const own = console[level]
  let isOn = true
  const watched = (...values: unknown[]) => {
    if (isOn) note(values)
    own.apply(console, values)
  }
  console[level] = watched
  return () => {
    isOn = false
    if (console[level] === watched) console[level] = own
  }
}
