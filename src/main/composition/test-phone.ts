/*
 * Sets up the phone server for tests over what startChats provides, with small objects in place of
 * the windows and the other services. The built pages and a Tailscale status are written into the
 * test's folder, the environment is pointed there, and phones are then turned on by the request
 * that the settings window would send. Handlers and broadcasts are kept, so a test can ask as the
 * window does and see what it was told. The helpers below speak HTTP and WebSocket to the server's
 * port. Call it inside a running test, since the clean-up hangs on onTestFinished.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { type IncomingHttpHeaders, type OutgoingHttpHeaders, request } from 'node:http'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { PhoneState } from '../../shared/phone/state'
import { startChats } from '../conversation/test-chat'
import { RecentSessions } from '../organisation/recent-sessions'
import { ThreadLists } from '../organisation/thread-lists'
import { ThreadWatch } from '../organisation/thread-watch'
import { SessionScreenStatusPoller } from '../status/session-screen-status-poller'
import { UnseenDone } from '../status/unseen-done'
import { TerminalEventLog } from '../terminal/event-log'
import { setupPhone } from './phone'

/** The phone server over real services, and a window that asks it things. */
export async function startPhone() {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const chats = startChats({
    // The constant phone is set further down, so no chat may change before setupPhone has
    // returned.
    onChange: (id, revision) => phone.conversations.emit(id, revision),
  })
  const { folder, store, host, mirror, relations, sessionFolders, activities, hands, service } = chats
  const resources = join(folder, 'resources')
  for (const [path, content] of Object.entries(BUILT)) {
    // The parent folder has to exist before the file is written: renderer/phone/sw.js needs
    // renderer/phone.
    mkdirSync(join(resources, path, '..'), { recursive: true })
    writeFileSync(join(resources, path), content)
  }
  const status = join(folder, 'tailscale.json')
  writeFileSync(status, TAILSCALE)
  vi.stubEnv('ORVANE_TEST_USERDATA', folder)
  vi.stubEnv('ORVANE_PHONE_TAILSCALE_STATUS', status)
  vi.stubEnv('ORVANE_PHONE_PUSH_LOG', join(folder, 'alerts'))

  // Keeps the handlers by request name, for handle and listen alike; a later one of the same name
  // replaces the earlier.
  const handlers = new Map<string, (caller: object, ...args: unknown[]) => unknown>()
  const told: [event: string, ...args: unknown[]][] = []
  const poller = new SessionScreenStatusPoller({
    screens: mirror,
    activities,
    unseenDone: new UnseenDone(() => null),
    publish: ({ changes }) => phone.server.statusChanged(changes),
  })
  const screen = {
    activity: (id: string) => activities.read(id).state,
    lastOutputAt: (id: string) => mirror.lastOutputAt(id),
  }
  const lists = new ThreadLists(
    { relations: () => relations.list(), sessions: () => [], screen },
    { threadReplies: async () => 0, replyQuote: async () => '' },
  )
  const threadWatch = new ThreadWatch({ lists, onThreadsChanged: () => {}, onListChanged: () => {} })
  const eventLog = new TerminalEventLog(host)
  // Only the members given here exist. The cast hides that from the type checker, so a member that
  // setupPhone comes to need beyond them is undefined when the test runs, without an error at
  // compile time.
  const phone = setupPhone({
    app: { paths: { home: homedir(), userData: join(folder, 'user-data'), resources }, system: 'linux' },
    desktop: { windows: { all: () => [] }, power: { idleSeconds: () => 999 } },
    store,
    messages: {
      handle: (name: string, handler: never) => void handlers.set(name, handler),
      listen: (name: string, handler: never) => void handlers.set(name, handler),
      broadcast: (...event: [string]) => void told.push(event),
    },
    agents: { ensureShellAliases: async () => {} },
    terminals: { host, mirror, eventLog },
    status: {
      poller,
      agentIn: () => null,
      setPhoneOn: (isOn: boolean) => (isOn ? poller.start() : poller.stop()),
    },
    usage: { getSnapshot: () => ({}) },
    organisation: {
      relations,
      folders: sessionFolders,
      threads: lists,
      threadWatch,
      recentSessions: new RecentSessions(store),
    },
    hands,
    controlApi: { service },
    remote: { inputRefusal: () => null },
    chats: chats.chats,
    feedback: { isOn: () => false },
  } as unknown as Parameters<typeof setupPhone>[0])
  // Port 0 lets the system choose a free one, so tests don't compete for a fixed port. It is set
  // before phones are turned on, and the port really taken is read from the answer.
  store.set('settings', { ...store.get('settings')!, phone: { port: 0 } })

  /** What the window's settings ask. */
  const ask = (name: string, ...args: unknown[]) => handlers.get(name)!({ pageId: 1 }, ...args) as PhoneState
  const { port } = await (ask('setPhoneEnabled', true) as unknown as Promise<PhoneState>)
  // Otherwise the server would go on listening after the test.
  onTestFinished(async () => {
    threadWatch.stop()
    await phone.server.stop()
  })

  /** Pairs a phone as a person does. */
  const pair = async (role: 'watch' | 'drive', label: string = role) => {
    // The window's request yields the code, and the phone trades it for a cookie that stands for
    // it from then on.
    const { code } = ask('startPhonePairing', role).pairing!
    const { headers } = await send('POST', '/api/phone/pair', { body: { code, label } })
    // Only the name and value go back to the server, not the attributes: of "a=1; Path=/;
    // HttpOnly", the phone keeps "a=1".
    return phoneOf(String(headers['set-cookie']).split(';')[0]!)
  }
  /** It is another one each time phones are turned on. */
  const portNow = () => phone.server.state().port ?? port!
  const send = (method: string, path: string, options?: Sent) => sendTo(portNow(), method, path, options)
  const phoneOf = (cookie: string) => ({
    cookie,
    ask: (method: string, path: string, body?: unknown, headers = {}) =>
      send(method, path, { body, headers: { cookie, ...headers } }),
    download: (path: string) => startDownload(port!, path, cookie),
    open: (path: string) => openSocket(`ws://127.0.0.1:${port}${path}`, { cookie }),
  })
  return {
    ...chats,
    phone,
    port: port!,
    window: { ask, told },
    send,
    pair,
    eventLog,
    alerts: join(folder, 'alerts'),
  }
}

/**
 * The built files the server finds, by their path under resources. The manifest holds a circle, as
 * phone.html loads chat later and chat imports phone.html, so whoever follows it must remember
 * where it has been. main-1.js belongs to index.html alone and isn't reached from the phone's
 * page.
 */
const BUILT = {
  'platform/phone-document.js': 'bridge()',
  'renderer/phone.html': `<script>own()</script>${' '.repeat(9000)}`,
  'renderer/phone/sw.js': 'worker',
  'renderer/phone/icon-192.png': 'icon',
  'renderer/assets/phone-1.js': 'own',
  'renderer/assets/chat-1.js': 'later',
  'renderer/assets/chat-1.css': 'style',
  'renderer/assets/main-1.js': 'of the windows',
  'renderer/index.html': 'the window',
  'renderer/asset-manifest.json': JSON.stringify({
    'index.html': { file: 'assets/main-1.js' },
    'phone.html': { file: 'assets/phone-1.js', dynamicImports: ['chat'] },
    chat: { file: 'assets/chat-1.js', css: ['assets/chat-1.css'], imports: ['phone.html'] },
  }),
}

/**
 * The DNS name ends with a dot, as a fully qualified one does, so it can't go into an address
 * unchanged without carrying that dot along.
 */
const TAILSCALE = JSON.stringify({
  BackendState: 'Running',
  Self: { UserID: 1, DNSName: 'mac.tail1.ts.net.' },
  User: { 1: { LoginName: 'ada@example.com' } },
})

interface Sent {
  /** A header of null is left out. */
  headers?: Record<string, string | null>
  /**
   * Strings and buffers go out as they are, other values as JSON. Left out, the request has no
   * body.
   */
  body?: unknown
}

interface Answer {
  status: number
  headers: IncomingHttpHeaders
  text: string
  // biome-ignore lint/suspicious/noExplicitAny: each request has an answer of its own.
  body: any
}

/** Sends also what no browser would. */
function sendTo(
  port: number,
  method: string,
  path: string,
  { headers = {}, body }: Sent = {},
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    // The default host comes first, so a given one replaces it and null removes it. As setHost is
    // off, Node adds none by itself: with { host: null } the request goes out without a Host
    // header.
    const all = { host: `127.0.0.1:${port}`, ...headers }
    const sent = Object.fromEntries(Object.entries(all).filter(([, value]) => value !== null))
    const options = {
      port,
      host: '127.0.0.1',
      method,
      path,
      setHost: false,
      headers: sent as OutgoingHttpHeaders,
    }
    const asked = request(options)
    asked.once('error', reject).once('response', async response => {
      // The listener is async, so an error thrown in it would not reach the promise by itself;
      // without the catch, broken JSON would leave the caller waiting.
      try {
        const chunks: Buffer[] = []
        for await (const chunk of response) chunks.push(chunk)
        const content = Buffer.concat(chunks)
        const isZipped = response.headers['content-encoding'] === 'gzip'
        const text = (isZipped ? gunzipSync(content) : content).toString()
        // The body is parsed only for JSON that has text, and is null otherwise. The text is there
        // in either case, already unzipped.
        const isJson = response.headers['content-type']?.startsWith('application/json')
        const { statusCode = 0 } = response
        resolve({
          status: statusCode,
          headers: response.headers,
          text,
          body: isJson && text ? JSON.parse(text) : null,
        })
      } catch (error) {
        reject(error)
      }
    })
    asked.end(body instanceof Buffer || typeof body === 'string' ? body : body && JSON.stringify(body))
  })
}

/** A download that stands still until it is resumed. */
function startDownload(port: number, path: string, cookie: string) {
  // isWhole stays null until the response closes, which tells a download that still runs from one
  // that was cut off.
  const state = { hasBegun: false, size: 0, isWhole: null as boolean | null, resume: () => {} }
  const asked = request({ port, host: '127.0.0.1', path, headers: { cookie } })
  // A cut connection is an outcome that tests may want, and an error event without a listener
  // would throw.
  asked.on('error', () => {})
  asked.on('response', response => {
    state.hasBegun = true
    // Without a data listener the response doesn't flow, and the server is held back once the
    // buffers are full. Calling resume adds that listener; before the response has begun, it does
    // nothing.
    state.resume = () => void response.on('data', chunk => (state.size += chunk.length))
    response.on('error', () => {})
    response.on('close', () => {
      // True only if the whole message had arrived before the connection closed.
      state.isWhole = response.complete
    })
  })
  asked.end()
  return state
}

/** A socket with all that came over it. `closed` is its code, or the status that refused it. */
function openSocket(address: string, headers: Record<string, string>) {
  const socket = new WebSocket(address, { headers })
  onTestFinished(() => socket.terminate())
  const heard: Record<string, unknown>[] = []
  const state = { closed: null as number | null }
  socket.on('message', data => heard.push(JSON.parse(String(data))))
  socket.on('close', code => {
    // Keeps a status that is already there. A refusal with 401 is followed by a close with code
    // 1006 once the socket is terminated, and the 401 has to stay.
    state.closed ??= code
  })
  socket.on('unexpected-response', (_, { statusCode }) => {
    state.closed = statusCode!
    socket.terminate()
  })
  // Refused and broken connections also emit an error, which would throw without a listener; the
  // outcome is read from closed instead.
  socket.on('error', () => {})
  return {
    heard,
    state,
    // Strings go out unchanged, so a test can also send what isn't JSON.
    say: (message: unknown) => socket.send(typeof message === 'string' ? message : JSON.stringify(message)),
    pause: () => socket.pause(),
  }
}
