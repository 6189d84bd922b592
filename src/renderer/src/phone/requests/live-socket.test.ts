/*
 * Drives LiveSocket through losses, sleeps and answers with a fake WebSocket, page and clock, and
 * judges it by the sockets it makes and the openings and messages it reports. Each socket from
 * `start` is ended after its test, because its listeners sit in sets that page-return keeps for
 * the whole module, where the next test would reach them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LiveSocket } from './live-socket'
import { onAnswer, tellAnswer, tellConnectionBack } from './page-return'

class FakeSocket {
  static readonly OPEN = 1
  static all: FakeSocket[] = []
  readyState = 0
  onopen: (() => void) | null = null
  onmessage: ((event: { data: string }) => void) | null = null
  onclose: ((event: { code: number }) => void) | null = null
  /**
   * Only counts its calls and never leads to `onclose`, so a loss happens just where a test brings
   * it about.
   */
  close = vi.fn()

  constructor(readonly url: string) {
    FakeSocket.all.push(this)
  }

  open() {
    this.readyState = 1
    this.onopen?.()
  }
}

let page: EventTarget & { hidden: boolean }
const started: LiveSocket[] = []

beforeEach(() => {
  vi.useFakeTimers()
  FakeSocket.all = []
  page = Object.assign(new EventTarget(), { hidden: false })
  vi.stubGlobal('document', page)
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('location', { protocol: 'https:', host: 'mac.example' })
  vi.stubGlobal('WebSocket', FakeSocket)
})
afterEach(() => {
  // Comes before the globals are restored, since ending removes listeners from the stubbed
  // `document` and `window`.
  for (const socket of started.splice(0)) socket.end()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const hideFor = (ms: number) => {
  page.hidden = true
  page.dispatchEvent(new Event('visibilitychange'))
  vi.advanceTimersByTime(ms)
  page.hidden = false
  page.dispatchEvent(new Event('visibilitychange'))
}

function start(stableMs: number) {
  const openings: boolean[] = []
  const messages: unknown[] = []
  const socket: LiveSocket = new LiveSocket('/events', {
    stableMs,
    onOpening: isFirst => openings.push(isFirst),
    onOpen: () => socket.noteGood(),
    onMessage: message => messages.push(message),
  })
  started.push(socket)
  // The constructor only listens; this opens the first connection.
  socket.renew()
  return { socket, openings, messages }
}

/** How long it takes until the next one begins. */
function delayAfterClose(): number {
  const { length } = FakeSocket.all
  FakeSocket.all.at(-1)!.onclose?.({ code: 1006 })
  let ms = 0
  for (; FakeSocket.all.length === length; ms++) vi.advanceTimersByTime(1)
  return ms
}

test('a lost connection comes back, later each time, and at once after one that held', () => {
  const { openings } = start(10_000)
  expect(FakeSocket.all[0]!.url).toBe('wss://mac.example/events')
  // 250 doubles with each loss; the sixth would be 8000 and is held at 5000. None of these opened,
  // so none resets the count.
  expect(Array.from({ length: 7 }, delayAfterClose)).toEqual([250, 500, 1000, 2000, 4000, 5000, 5000])
  FakeSocket.all.at(-1)!.open()
  vi.advanceTimersByTime(9999)
  // One millisecond short of `stableMs`, so the count of retries goes on. After the full 10,000 it
  // starts again, at 250.
  expect(delayAfterClose()).toBe(5000)
  FakeSocket.all.at(-1)!.open()
  vi.advanceTimersByTime(10_000)
  expect(delayAfterClose()).toBe(250)
  expect(openings).toEqual([true, ...Array(9).fill(false)])
})

test('after a sleep there is a fresh connection, and nobody hears the old one', () => {
  const { messages } = start(0)
  const [first] = FakeSocket.all
  first!.open()
  first!.onmessage!({ data: '{"type":"changed"}' })
  first!.onmessage!({ data: 'not JSON' })
  // Less than the 5000 ms that count as away, and no retry is waiting, so the connection stays.
  hideFor(4999)
  expect(FakeSocket.all).toHaveLength(1)
  hideFor(5000)
  expect(FakeSocket.all).toHaveLength(2)
  expect([first!.close.mock.calls.length, first!.onmessage, messages]).toEqual([
    1,
    null,
    [{ type: 'changed' }],
  ])
})

test('what comes on a connection tells that the line is there', () => {
  const { messages } = start(0)
  const heard = vi.fn<() => void>()
  const stop = onAnswer(heard)
  FakeSocket.all[0]!.onmessage!({ data: '{"type":"changed"}' })
  stop()
  expect([messages, heard.mock.calls.length]).toEqual([[{ type: 'changed' }], 1])
})

test('whoever comes back doesn’t wait, and an ended one never comes back', () => {
  const { socket } = start(0)
  FakeSocket.all[0]!.onclose!({ code: 1006 })
  // 1 ms doesn't count as away, but a retry is waiting, and the return brings it forward.
  hideFor(1)
  expect(FakeSocket.all).toHaveLength(2)
  FakeSocket.all[1]!.onclose!({ code: 1006 })
  socket.end()
  vi.advanceTimersByTime(60_000)
  hideFor(6000)
  expect(FakeSocket.all).toHaveLength(2)
})

test('when the Mac answers again, connections from before the silence are renewed, and no others', () => {
  const { openings } = start(0)
  vi.advanceTimersByTime(20_000)
  tellConnectionBack()
  expect(openings).toEqual([true, false])
  vi.advanceTimersByTime(1000)
  // This connection is 1000 ms old, under the 5000 within which it can't be one from before the
  // silence.
  tellConnectionBack()
  vi.advanceTimersByTime(20_000)
  const stop = onAnswer(tellConnectionBack)
  // By now it is 21 seconds old, and is spared only because the answer is coming on it.
  FakeSocket.all[1]!.onmessage!({ data: '{}' })
  stop()
  expect(openings).toHaveLength(2)
})

test('a lost connection doesn’t wait while the Mac answers others', () => {
  const { openings } = start(0)
  for (let losses = 0; losses < 6; losses++) delayAfterClose()
  FakeSocket.all.at(-1)!.onclose!({ code: 1006 })
  // The last connection began at this very moment, and a retry must come at least 1000 ms after
  // that. Once they have passed, the next answer cuts short a wait of 5000.
  tellAnswer()
  expect(openings).toHaveLength(7)
  vi.advanceTimersByTime(1000)
  tellAnswer()
  expect(openings).toHaveLength(8)
})
