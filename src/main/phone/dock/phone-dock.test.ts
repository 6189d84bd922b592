/*
 * Runs PhoneDock against a server on a local socket whose answer a test can change between reads.
 * The clock is a variable, so the reuse times pass without waiting. Covered are what a phone sees
 * of a row, what each key opens, how the status follows the dock's answers, and when the dock
 * counts as installed.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { dockIsInstalled, PhoneDock } from './phone-dock'

let folder: string
let now: number
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'dock-'))
  now = 1_000_000
  return () => rmSync(folder, { recursive: true })
})

/** A dock that gives the present answer; null closes the connection. */
async function startDock(first: unknown) {
  // The test holds this same object: setting answer changes the next reply, and asked counts the
  // requests.
  const dock = { answer: first, asked: 0 }
  const server = createServer(socket => {
    socket.on('error', () => {})
    socket.once('data', data => {
      expect(data.toString()).toBe('{"cmd":"list","v":1}\n')
      dock.asked++
      // An object goes out as one line followed by "more", so the reader has to stop at the line
      // end. A string is sent exactly as given.
      if (dock.answer === null) socket.end()
      else socket.end(typeof dock.answer === 'string' ? dock.answer : `${JSON.stringify(dock.answer)}\nmore`)
    })
  })
  await new Promise<void>(resolve => server.listen(join(folder, 's'), resolve))
  onTestFinished(() => void server.close())
  return dock
}

const phoneDock = () =>
  new PhoneDock({
    socketPath: join(folder, 's'),
    isInstalled: () => true,
    sessionName: id => (id === 'known' ? 'Refunds' : null),
    maskLine: text => text.replace('secret', '***'),
    linkHosts: () => ['vendor.example'],
    now: () => now,
  })

const row = (key: string, url: string, more = {}) => ({ key, url, title: key, ...more })

test('shows the dock’s rows without its keys, secrets and paths, and knows what they open', async () => {
  // Still longer than 300 characters once the secret is masked, so the title shows both the
  // masking and the cut.
  const long = `secret ${'x'.repeat(400)}`
  await startDock({
    ok: true,
    protocol: 1,
    open: [
      row('report', 'file:///a%20b/report.HTML', { title: long, at: 7, pinned: true, sessionId: 'known' }),
      row('link', 'https://docs.vendor.example/a', { sessionId: 'gone' }),
      row('foreign', 'https://vendor.example.evil.test/'),
      row('plain', 'http://vendor.example/'),
      { key: 'no title', url: 'x' },
    ],
    closed: [
      row('pdf', 'file:///a.pdf'),
      row('up', 'file:///a/%2e%2e%2fb.html'),
      row('lost', 'file:///a.html', { missing: true }),
    ],
  })
  const dock = phoneDock()
  const list = (await dock.read())!
  expect([list.status, list.asOf]).toEqual(['live', now])
  // Five rows were sent; the one without a title is dropped.
  expect(list.open).toHaveLength(4)
  // There is no url here: the path of a file stays off the phone.
  expect(list.open[0]).toEqual({
    key: expect.stringMatching(/^[\w-]{22}$/),
    title: long.replace('secret', '***').slice(0, 300),
    sub: '',
    at: 7,
    pinned: true,
    missing: false,
    kind: 'file',
    session: { id: 'known', name: 'Refunds' },
  })
  // A host below an accepted one counts too. The session has no name any more, so it is marked as
  // gone.
  expect(list.open[1]).toMatchObject({
    url: 'https://docs.vendor.example/a',
    session: null,
    sessionGone: true,
  })
  // One host only begins with the accepted name and the other row uses http, so both are listed
  // without a url.
  expect(list.open.slice(2).every(item => item.kind === 'link' && !item.url && !item.sessionGone)).toBe(true)
  // The five nulls are the two refused links, the PDF, the path that decodes to one with "..", and
  // the missing file.
  expect([...list.open, ...list.closed].map(({ key }) => dock.documentAt(key))).toEqual([
    { kind: 'file', path: '/a b/report.HTML', sessionId: 'known' },
    { kind: 'link', url: 'https://docs.vendor.example/a' },
    ...Array(5).fill(null),
  ])
  // The dock's own key finds nothing; only the hashed one does.
  expect(dock.documentAt('report')).toBeNull()
})

test('keeps the last list while the dock is gone or speaks otherwise, and asks seldom', async () => {
  const live = { ok: true, protocol: 1, open: [row('a', 'file:///a.html')], closed: [] }
  const server = await startDock(live)
  const dock = phoneDock()
  const status = async () => (await dock.read())!.status
  // Two reads at once share a request, and after 999 ms its answer is still reused, so the dock is
  // asked once.
  expect(await Promise.all([status(), status()])).toEqual(['live', 'live'])
  now += 999
  await status()
  expect(server.asked).toBe(1)
  // In turn: closed without a byte, closed before the line end, not an object, open not an array,
  // one byte over the limit, another protocol. The last must stay last, because its status is held
  // for 30 seconds.
  for (const [answer, expected] of [
    [null, 'chrome_off'],
    ['half', 'error'],
    ['[]\n', 'error'],
    [{ ...live, open: {} }, 'error'],
    ['x'.repeat(2 * 1024 * 1024 + 1), 'error'],
    [{ ...live, protocol: 2 }, 'outdated'],
  ] as const) {
    now += 1000
    server.answer = answer
    expect(await status()).toBe(expected)
  }
  const before = server.asked
  server.answer = live
  now += 29_999
  // One millisecond short of the hold, the rows and their time still come from the single live
  // answer.
  expect(await dock.read()).toMatchObject({ status: 'outdated', asOf: 1_000_000, open: [{ title: 'a' }] })
  expect(server.asked).toBe(before)
  now += 1
  expect(await status()).toBe('live')
})

test('is known to be installed while its browser is closed', async () => {
  const socket = join(folder, 's')
  expect(dockIsInstalled(null, { PALLORY_SOCKET: '' }, folder)).toBe(false)
  expect(dockIsInstalled(socket, {}, folder)).toBe(false)
  // The variable is enough by itself; nothing exists at the path yet.
  expect(dockIsInstalled(socket, { PALLORY_SOCKET: socket }, folder)).toBe(true)
  const hosts = join(folder, 'Library/Application Support/Chromium/NativeMessagingHosts')
  mkdirSync(hosts, { recursive: true })
  // The file counts by being there; its content isn't read.
  writeFileSync(join(hosts, 'dev.pallory.host.json'), '')
  expect(dockIsInstalled(socket, {}, folder)).toBe(true)
  // Nothing listens at the socket, and no earlier list exists to fall back on.
  expect(await phoneDock().read()).toEqual({ status: 'chrome_off', asOf: null, open: [], closed: [] })
})
