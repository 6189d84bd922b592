/*
 * Covers who may reach the phone access and how that is found out: the decision itself, the
 * addresses and hosts it accepts, the account behind a local connection, Tailscale's status, and
 * the list of visitors. Most tests feed in prepared text or a clock of their own. The two about
 * connecting accounts open real sockets and run on Linux only.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { connect, createServer, type Socket } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { type AccessQuestion, decidePhoneAccess } from './access'
import { hostAllowed, isLoopbackAddress, isTailnetAddress, sameOrigin } from './addresses'
import { describeBrowser } from './browser-words'
import { callersIn, isFromOwnAccount } from './connecting-account'
import { PhoneConnections, type Visit } from './connections'
import { hasOthers } from './other-accounts'
import { parseTailscaleStatus, TailscaleStatus, tellsAccounts } from './tailscale-status'

/**
 * A question that is answered with yes, by Tailscale; the rows below each change a few fields of
 * it. The login has spaces and capitals on purpose, as it must still match the owner.
 */
const OWNER: AccessQuestion = {
  enabled: true,
  loopback: true,
  funnel: false,
  tailscaleLogin: ' Ada@Example.com ',
  forwardedFor: '100.64.0.9',
  owner: 'ada@example.com',
  ownAddresses: ['100.64.0.1', 'fd7a:115c:a1e0::9'],
  device: null,
}
const DEVICE = { device: { id: 'd', label: 'Phone', role: 'watch' } } as const

test.each<[string, Partial<AccessQuestion>, string]>([
  ['the owner by Tailscale', {}, 'tailscale'],
  ['the owner by IPv6', { forwardedFor: 'fd7a:115c:a1e0::1' }, 'tailscale'],
  ['a paired phone, also of the owner’s', DEVICE, 'device'],
  ['another login', { tailscaleLogin: 'eve@example.com' }, 'pairing_required'],
  ['no login where nobody owns the computer', { tailscaleLogin: '', owner: '' }, 'pairing_required'],
  ['several addresses', { forwardedFor: '100.64.0.9, 100.64.0.1' }, 'pairing_required'],
  ['an address outside', { forwardedFor: '100.128.0.1' }, 'pairing_required'],
  ['no address', { forwardedFor: null }, 'pairing_required'],
  ['this computer itself', { forwardedFor: ' FD7A:115c:a1e0::9' }, 'pairing_required'],
  ['another computer, with a cookie', { ...DEVICE, loopback: false }, 'not_local'],
  ['the internet, with a cookie', { ...DEVICE, funnel: true, loopback: false }, 'funnel'],
  ['anybody while it is off', { ...DEVICE, enabled: false, funnel: true }, 'disabled'],
])('access for %s', (_, question, expected) => {
  const access = decidePhoneAccess({ ...OWNER, ...question })
  expect(access.level === 'none' ? access.reason : access.via).toBe(expected)
})

test('knows addresses, hosts and origins of its own', () => {
  const accepted = (check: (text: string) => boolean, texts: string[]) => texts.filter(check)
  const addresses = ['127.0.0.1', '::1', '::ffff:127.9.9.9', '10.0.0.1', '::ffff:10.0.0.1', '127', '']
  expect(accepted(isLoopbackAddress, addresses)).toEqual(addresses.slice(0, 3))
  const tailnet = [
    ' 100.127.255.255 ',
    'fd7a:115c:a1e0:1::2',
    '::ffff:100.64.0.1',
    '100.64.0.1%a',
    'host',
    '',
  ]
  expect(accepted(isTailnetAddress, tailnet)).toEqual(tailnet.slice(0, 2))

  const hosts = [
    'LOCALHOST.:1234',
    '127.0.0.1:9',
    '[::1]:9',
    'Mac.tail1.ts.net',
    '100.64.0.1:443',
    '[fd7a:115c:a1e0::1]',
  ]
  // Near misses: IPv6 without brackets, ts.net with no name before it or with more behind it, a
  // colon without a port, and a good address next to a user or path.
  const foreign = [
    '::1',
    '',
    '100.128.0.1',
    'evil.test',
    'ts.net',
    'a.ts.net.evil.test',
    'localhost:',
    '127.0.0.1@x',
    'x/127.0.0.1',
  ]
  expect(accepted(hostAllowed, [...hosts, ...foreign])).toEqual(hosts)
  expect(hostAllowed(undefined)).toBe(false)

  // A request without an origin passes. One that has it must match in scheme, host and port,
  // though capitals in the host don't matter.
  expect(sameOrigin({ host: 'a:1' })).toBe(true)
  const overTailscale = { host: 'MAC.ts.net', 'x-forwarded-proto': 'https' }
  expect(sameOrigin({ ...overTailscale, origin: 'https://mac.ts.net' })).toBe(true)
  expect(sameOrigin({ ...overTailscale, origin: 'http://mac.ts.net' })).toBe(false)
  for (const origin of ['null', 'http://a:2', 'http://a', 'a:1', ''])
    expect(sameOrigin({ host: 'a:1', origin })).toBe(false)
})

test.runIf(process.platform === 'linux')('knows whose program connected', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const { port } = server.address() as { port: number }
  // Connects from a separate process, since the account belongs to a process. It starts in /
  // because another account may have no access to the folder of the tests.
  const connectAs = async (uid: number, host: string, from: object = {}) => {
    const options = JSON.stringify({ port, host, ...from })
    const code = `require('net').connect(${options}).resume()`
    const client = spawn(process.execPath, ['-e', code], { uid, stdio: 'ignore', cwd: '/' })
    onTestFinished(() => void client.kill())
    const [socket] = (await once(server, 'connection')) as [Socket]
    // Without a listener, a reset when the client is killed would be thrown as an unhandled error.
    socket.on('error', () => {})
    // The port at the client's end, which stays in use until the test is over.
    return { isAccepted: await isFromOwnAccount(socket), localPort: socket.remotePort }
  }
  const own = process.getuid!()
  const first = await connectAs(own, '127.0.0.1')
  expect(first.isAccepted).toBe(true)
  // The client's end is an IPv6 socket here, while the server's is IPv4.
  expect(await connectAs(own, '::ffff:127.0.0.1')).toMatchObject({ isAccepted: true })
  // Only root may start a program as somebody else.
  const other = own === 0 ? 65_534 : own
  if (own === 0) expect(await connectAs(other, '127.0.0.1')).toMatchObject({ isAccepted: false })
  // With the port of a connection that Tailscale has open.
  const samePort = { localAddress: '127.0.0.2', localPort: first.localPort }
  expect(await connectAs(other, '127.0.0.1', samePort)).toEqual({ ...first, isAccepted: false })

  // One row for one end of a connection, in the form that ss prints. Both ends are on this
  // computer, so each connection has two rows.
  const end = (from: number, to: number, whose: string) =>
    `0      0      127.0.0.1:${from} 127.0.0.1:${to}  ${whose}ino:7 sk:2 cgroup:/ <->\n`
  const ours = [1, 2, 3].map(from => end(80, from, 'uid:501 ')).join('')
  const rows = `${ours}${end(1, 80, 'uid:502 ')}${end(2, 80, '')}${end(3, 80, 'timer:(keepalive,9sec,0) uid:501 ')}`
  // Port 1 names its account, port 2 names none and so counts as root, and port 3 has a timer
  // before the account.
  expect([...callersIn(rows, 80, 501)].map(([port, { account }]) => [port, account])).toEqual([
    [1, 502],
    [2, 0],
    [3, 501],
  ])
  // Whoever connects chooses the name of their cgroup.
  const forged = end(4, 80, '')
  // The names carry a second account, or a whole row behind a carriage return or U+2028, which
  // JavaScript's regular expressions also take for line ends. The forged row names no account, so
  // it would read as root.
  for (const name of ['x uid:0 ino:1', `x\r${forged}`, `x\u2028${forged}`]) {
    // Replaces the first slash only, which is that of the cgroup.
    const named = `${end(80, 4, 'uid:501 ')}${end(4, 80, 'uid:502 ').replace('/', `/${name.trimEnd()}`)}`
    expect([...callersIn(named, 80, 501)]).toEqual([[4, { account: 502, inode: 7 }]])
  }
  // Where accounts aren't named as we know it, nobody is root.
  expect([...callersIn(rows.replaceAll('uid:', 'user:'), 80, 501)]).toEqual([])
})

test.runIf(process.platform === 'linux')(
  'a port that passes on to Tailscale takes nobody along',
  async () => {
    // As when more has come than we read, which hides that it has ended.
    const server = createServer({ pauseOnConnect: true }).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    const dial = async (localPort?: number) => {
      const { port } = server.address() as { port: number }
      const options = { port, host: '127.0.0.1', localAddress: '127.0.0.1' }
      const client = connect(localPort === undefined ? options : { ...options, localPort })
      // Waits for both ends together, so that neither event can fire before somebody listens.
      const [[socket]] = (await Promise.all([once(server, 'connection'), once(client, 'connect')])) as [
        [Socket],
        [],
      ]
      onTestFinished(() => void client.destroy())
      return { client, socket, port: socket.remotePort! }
    }
    const first = await dial()
    // A reset frees the port at once, where a normal end could keep it waiting and the next dial
    // would fail to bind it.
    first.client.resetAndDestroy()
    await once(first.client, 'close')
    const next = await dial(first.port)
    expect(next.port).toBe(first.port)
    expect(await isFromOwnAccount(next.socket)).toBe(true)
    // The old socket doesn't know yet that it has ended, and its address and port now belong to
    // the new connection. It must not be accepted on the strength of that one.
    expect([first.socket.destroyed, await isFromOwnAccount(first.socket)]).toEqual([false, false])
  },
)

/**
 * The owner's id is 2^53 + 1, which a JavaScript number can't hold. Parsed as one it becomes
 * 9007199254740992, and the owner would be eve.
 */
const STATUS = `{"BackendState":"Running","Self":{"UserID":9007199254740993,"DNSName":"mac.t.ts.net.","TailscaleIPs":["100.64.0.1"]},
  "User":{"9007199254740992":{"LoginName":"eve"},"9007199254740993":{"LoginName":"ada"}}}`

test('reads what Tailscale tells', () => {
  const info = {
    found: true,
    owner: 'ada',
    isShared: false,
    dnsName: 'mac.t.ts.net',
    addresses: ['100.64.0.1'],
    stopped: false,
  }
  expect(parseTailscaleStatus(STATUS)).toEqual(info)
  expect(parseTailscaleStatus(STATUS.replace('{', '{"TUN":true,'))).toEqual(info)
  // The owner is dropped when TUN is false, when the computer is shared or when it has tags. Name
  // and addresses stay. A missing TUN counts like true.
  expect(parseTailscaleStatus(STATUS.replace('{', '{"TUN":false,'))).toEqual({ ...info, owner: null })
  expect(parseTailscaleStatus(STATUS, true)).toEqual({ ...info, owner: null, isShared: true })
  const tagged = STATUS.replace('"DNSName"', '"Tags":["tag:x"],"DNSName"').replace('Running', 'Stopped')
  expect(parseTailscaleStatus(tagged)).toEqual({ ...info, owner: null, stopped: true })
  // Text that can't be parsed still means that Tailscale was found.
  expect(parseTailscaleStatus('{')).toEqual({
    found: true,
    owner: null,
    isShared: false,
    dnsName: null,
    addresses: [],
    stopped: false,
  })
})

test('knows where other people could pass for the owner', () => {
  // Linux tells accounts from 1.98 on, macOS in none of these. 1.100.2 has to be compared by
  // numbers, as it sorts before 1.98 as text.
  const versions = ['1.96.4-t1', '1.98.0', '1.100.2', '2.0.1', '', '0.99']
  const telling = (system: NodeJS.Platform) =>
    versions.filter(version => tellsAccounts(`{\n  "Version": "${version}",`, system))
  expect([telling('linux'), telling('darwin')]).toEqual([versions.slice(1, 4), []])

  // The full name has a colon of its own, so the id has to be counted from the front and the shell
  // from the end.
  const linux = (id: number, shell: string) => `name:x:${id}:100:Name, with: colons:/home/name:${shell}\n`
  // None of these is a person: root in spite of its shell, and two that can't log in.
  const services = `${linux(0, '/bin/bash')}${linux(65_534, '/usr/sbin/nologin')}${linux(1002, '/bin/false')}`
  const own = linux(1000, '/bin/zsh')
  expect(hasOthers(services + own, 'linux', 1000)).toBe(false)
  // Neither it nor others may be listed where a company keeps them.
  expect(hasOthers(services, 'linux', 1000)).toBe(true)
  // An empty shell field stands for the default shell, so that account can log in too.
  for (const shell of ['/bin/bash', ''])
    expect(hasOthers(services + own + linux(1001, shell), 'linux', 1000)).toBe(true)
  // Ids below 501, also negative ones, are the system's own here; eve with 502 is somebody else.
  const mac = '_www       70\nada        501\nnobody     -2\nroot       0\n'
  expect([hasOthers(mac, 'mac', 501), hasOthers(`${mac}eve   502\n`, 'mac', 501)]).toEqual([false, true])
})

test('a good reading outlasts three failed ones, and readings are shared', async () => {
  let answer: { status: string; command: string; isShared: boolean } | null = {
    isShared: false,
    status: STATUS,
    command: '/Applications/tailscale',
  }
  let asked = 0
  let now = 0
  const status = new TailscaleStatus(
    async () => {
      asked++
      return answer
    },
    () => now,
  )
  expect(status.peek()).toBeNull()
  // The second call asks for a new reading, but joins the one under way, so asked stays at 1.
  await Promise.all([status.read(), status.read(true)])
  // A millisecond short of five minutes, the kept reading still serves.
  now = 299_999
  await status.read()
  expect(asked).toBe(1)
  expect(status.command).toBe('/Applications/tailscale')
  answer = null
  const found = async () => (await status.read(true)).found
  // read(true) asks again each time. Three failures in a row still give the last good reading, the
  // fourth gives it up.
  expect([await found(), await found(), await found(), await found()]).toEqual([true, true, true, false])
})

test('lists who is there: with an open socket, or for a minute', () => {
  const connections = new PhoneConnections(60_000)
  const visit: Visit = { label: 'Phone', kind: 'device', route: 'local', browser: null, role: 'drive' }
  const rows = (now: number) =>
    connections.list(now).map(({ key, since, live }) => [key, Date.parse(since), live])
  // True means that the visitor is new to the list, false that it was there already.
  expect(connections.seen('a', visit, 0)).toBe(true)
  expect(connections.seen('b', visit, 10_000)).toBe(true)
  expect(connections.seen('a', visit, 30_000)).toBe(false)
  // Two sockets, so that closing one must leave b live.
  connections.opened('b')
  connections.opened('b')
  // a was last seen at 30,000, exactly a minute ago, and is still listed. Its start stays at 0,
  // the first visit.
  expect(rows(90_000)).toEqual([
    ['a', 0, false],
    ['b', 10_000, true],
  ])
  connections.closed('b', 95_000)
  expect(rows(900_000)).toEqual([['b', 10_000, true]])
  // The minute starts when the last socket closes, so b is still there at 960,000, but no longer
  // live.
  connections.closed('b', 900_000)
  expect(rows(960_000)).toEqual([['b', 10_000, false]])
  connections.forget(key => key === 'b')
  expect(rows(900_000)).toEqual([])
  // New again, as its minute ran out long ago.
  expect(connections.seen('a', visit, 900_000)).toBe(true)
})

// Edge and Samsung Internet also name Chrome and Safari, and Chrome on an iPhone also names
// Safari, so the more special name has to win. A browser without a known system is called by its
// name alone; a system without a known browser gives null.
test.each([
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) CriOS/130 Mobile Safari/604.1', 'Chrome · iPhone'],
  ['Mozilla/5.0 (iPhone; like Mac OS X) Version/18.0 Mobile Safari/604.1', 'Safari · iPhone'],
  ['Mozilla/5.0 (Linux; Android 15) Chrome/130 Mobile Safari/537.36 EdgA/130', 'Edge · Android'],
  [
    'Mozilla/5.0 (Linux; Android 15) SamsungBrowser/27 Chrome/125 Safari/537.36',
    'Samsung Internet · Android',
  ],
  ['Firefox/130', 'Firefox'],
  ['curl/8 (Linux)', null],
  [null, null],
])('calls %s %s', (agent, words) => {
  expect(describeBrowser(agent)).toBe(words)
})
