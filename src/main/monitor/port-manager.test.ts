/*
 * Checks the parsing of `lsof` lines and the behaviour of PortManager. One group starts real
 * servers and looks for them in what is published, so it depends on what the machine itself
 * reports. The other uses fake timers and listings that end only when the test says so, which
 * makes the order of overlapping listings predictable.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ListeningPort } from '../../shared/listening-port'
import { type Listener, parseLsof } from './listeners'
import { PortManager } from './port-manager'

test.each([
  ['*:3000', 3000],
  ['127.0.0.1:5173', 5173],
  ['localhost:8080', 8080],
  ['192.168.1.20:8080', undefined],
  ['[::1]:5173', undefined],
])('of what lsof lists at %s, the port is %s', (address, port) => {
  // The doubled backslash puts a literal \x20 into the text, which has to come out as a space. The
  // short line has no ninth field and must be skipped, not throw.
  const listing = `COMMAND PID USER FD TYPE DEVICE SIZE/OFF NODE NAME
My\\x20App 4711 me 21u IPv4 0xabc 0t0 TCP ${address} (LISTEN)
short line
`
  expect(parseLsof(listing)).toEqual(port ? [{ port, pid: 4711, command: 'My App' }] : [])
})

describe('with real programs', () => {
  let folder: string
  let published: ListeningPort[][]
  let ports: PortManager
  // Patience is far above the default, so that a slow listing on a busy machine doesn't look like
  // a missing server.
  const managePorts = (endingMs: number) =>
    new PortManager({
      isEnabled: () => true,
      publish: list => published.push(list),
      endingMs,
      patienceMs: 60_000,
    })
  beforeEach(() => {
    // The folder's real path is needed, because a process reports its working directory with links
    // resolved, and the temporary folder may lie behind one.
    folder = realpathSync(mkdtempSync(join(tmpdir(), 'ports-')))
    published = []
    ports = managePorts(20_000)
  })
  afterEach(() => rmSync(folder, { recursive: true }))

  /** A program of its own that listens, and the port that it got. */
  async function startServer(first = ''): Promise<{ program: ChildProcess; port: number }> {
    // Port 0 lets the system choose a free one. `first` runs before the server is set up, so a
    // signal handler given there is in place in time.
    const code = `${first}; const s = require('net').createServer().listen(0, () => console.log(s.address().port))`
    const program = spawn(process.execPath, ['-e', code], { cwd: folder })
    onTestFinished(() => void program.kill('SIGKILL'))
    // The port is printed once the server listens, so whoever gets it can expect the server in the
    // next listing.
    const [port] = await once(program.stdout!, 'data')
    return { program, port: Number(port) }
  }

  test('a server is listed once with its folder, and ends when it is told to', async () => {
    // A listing before the server exists makes the next one cope with a socket that it has not
    // seen before.
    await ports.checkPorts()
    const { program, port } = await startServer()
    const entry = { port, pid: program.pid, command: expect.any(String), cwd: folder }
    await ports.refresh()
    // Other programs of the machine may listen as well; the folder, new for each test, tells this
    // server apart.
    expect(published.at(-1)!.filter(({ cwd }) => cwd === folder)).toEqual([entry])
    const numbers = published.at(-1)!.map(({ port }) => port)
    expect(numbers).toEqual(numbers.toSorted((one, other) => one - other))

    // Waiting begins before the signal is sent, otherwise the exit could be missed.
    const ended = once(program, 'exit')
    expect(await ports.killProcess(program.pid!)).toBe(true)
    expect(await ended).toEqual([null, 'SIGTERM'])
    await ports.refresh()
    expect(published.at(-1)!.some(({ cwd }) => cwd === folder)).toBe(false)
    expect(await ports.killProcess(program.pid!)).toBe(false)
    const { program: stubborn } = await startServer(`process.on('SIGTERM', () => {})`)
    // This server ignores SIGTERM and outlives the 300 ms, so the answer is false although the
    // signal was sent.
    expect(await managePorts(300).killProcess(stubborn.pid!)).toBe(false)
  })

  test('nothing is ended that does not listen, and no group of processes', async () => {
    const program = spawn('sleep', ['60'])
    onTestFinished(() => void program.kill())
    const kill = vi.spyOn(process, 'kill').mockImplementation(() => true)
    onTestFinished(() => kill.mockRestore())
    // To the system, 0 and negative numbers mean groups of processes, and -1 nearly all of them.
    // None equals the pid of a listener, so each is turned down before a signal is sent.
    for (const pid of [program.pid!, 0, -1, -program.pid!, Number.NaN]) {
      expect(await ports.killProcess(pid)).toBe(false)
    }
    expect(kill).not.toHaveBeenCalled()
  })

  test.each<[string, boolean]>([
    ['127.0.0.1', true],
    ['0.0.0.0', true],
    // Linux answers at all of these addresses.
    ...(process.platform === 'linux' ? [['127.0.0.2', false] as [string, boolean]] : []),
  ])('a server at %s is listed: %s', async (host, isListed) => {
    const server = createServer().listen(0, host)
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    const { port } = server.address() as AddressInfo
    expect((await ports.checkPorts()).some(entry => entry.port === port)).toBe(isListed)
  })
})

describe('while a listing hangs', () => {
  // One entry for each listing that was begun. Calling it ends that listing, and the length tells
  // how many there were.
  let finish: ((listeners: Listener[]) => void)[]
  let isEnabled: boolean
  let ports: PortManager
  const publish = vi.fn()
  beforeEach(() => {
    vi.useFakeTimers()
    publish.mockClear()
    finish = []
    isEnabled = true
    ports = new PortManager({
      isEnabled: () => isEnabled,
      publish,
      readListeners: () => new Promise(resolve => finish.push(resolve)),
    })
    ports.start()
  })
  afterEach(() => {
    ports.stop()
    vi.useRealTimers()
  })

  test('no other one starts, and who wants a new one gets it afterwards', async () => {
    // Two ticks of the 30-second interval pass, and both find the first listing still running.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(finish).toHaveLength(1)
    // Both calls share the one listing that is queued behind the hanging one, hence two listings
    // and not three.
    const refreshed = Promise.all([ports.refresh(), ports.refresh()])
    finish[0]!([])
    await vi.advanceTimersByTimeAsync(0)
    expect(finish).toHaveLength(2)
    finish[1]!([])
    await refreshed
    expect(publish).toHaveBeenCalledTimes(2)
  })

  test('nobody waits for it for ever', async () => {
    // The listing is never finished. After the default ten seconds killProcess has no list to find
    // the pid in, and so answers false without a signal.
    const answers = Promise.all([ports.refresh(), ports.killProcess(1)])
    await vi.advanceTimersByTimeAsync(10_000)
    expect(await answers).toEqual([undefined, false])
  })

  test('ports are watched only while the setting says so', async () => {
    // Ending the first listing leaves the setting as the only reason why the next three ticks
    // start nothing.
    finish[0]!([])
    isEnabled = false
    await vi.advanceTimersByTimeAsync(90_000)
    expect(finish).toHaveLength(1)
    isEnabled = true
    await vi.advanceTimersByTimeAsync(30_000)
    expect(finish).toHaveLength(2)
  })
})
