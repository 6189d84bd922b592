/*
 * Runs remote sessions against an ssh host that the tests start, break and silence, and checks
 * what a person would see afterwards. The first group gives each test a fresh `TestRemote` on one
 * common host. The second has no tmux there and keeps one `TestRemote` for both of its tests, so
 * their order matters. Both groups are skipped where no ssh host can be had; the last test needs
 * only a list of processes.
 */
import { readFileSync } from 'node:fs'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { eventually } from '../../../../test/eventually'
import { hasSshHost, SshHost } from '../../../../test/ssh-host'
import { sshTree } from './remote-sessions'
import { TestRemote } from './test-remote'

const ID = '0123-4567-89ab'
const OTHER = '9876-5432-10fe'

/**
 * The launcher's shell writes its own process number and then becomes ssh by `exec`, so this is
 * the number of ssh itself.
 */
const sshOf = ({ folder }: SshHost, id: string) =>
  Number(readFileSync(`${folder}/launchers/${id}.sh.ssh`, 'utf8'))

describe.runIf(hasSshHost)('a session on another machine', () => {
  let host: SshHost
  let remote: TestRemote

  beforeAll(async () => {
    host = await SshHost.start()
  })
  afterAll(() => host.dispose())

  beforeEach(async () => {
    remote = new TestRemote(host)
    await remote.open(ID)
  })
  afterEach(() => remote.dispose())

  const killHere = () => process.kill(sshOf(host, ID), 'SIGKILL')

  test.each([
    ['on the server', () => host.endConnections()],
    ['here', killHere],
  ])('comes back after its process %s was killed', async (_, kill) => {
    kill()
    await remote.isIn(ID, 'waiting')
    await remote.shows(ID, 'Connection to build-box lost')
    await remote.isTheSame(ID)
  })

  // The launcher waits 1, 2 and then 5 seconds, so the notice with 5 appears only after two
  // further tries have failed. By then three notices were printed, and one may be left.
  test('comes back at once when the server does and the person asks, with what was typed meanwhile', async () => {
    const { sessions, mirror } = remote
    await host.stopServer()
    await remote.isIn(ID, 'waiting')
    expect(sessions.inputRefusal(ID)).toContain('dropped')
    await remote.shows(ID, 'Reconnecting in 5s')
    // The last notice stands in the place of all before.
    const notices = mirror.tail(ID, 100).filter(row => row.includes('lost. Reconnecting'))
    expect(notices).toHaveLength(1)
    // The shell does the sum, so the echo of the typed line can't pass for its output. Exactly one
    // row of output means that the keys arrived, and only once.
    remote.type(ID, 'echo "typed $((20 + 3)) times"')
    await host.startServer()
    expect(await sessions.retry(ID, 'person')).toBe(true)
    await remote.isTheSame(ID)
    expect(mirror.screen(ID).filter(row => row.startsWith('typed 23 times'))).toHaveLength(1)
  })

  test('comes back when a network does that fell silent without a word, and says what may be lost', async () => {
    const { sessions, copies } = remote
    copies.start([])
    // The silence has to begin after a first answer, or there would be no change to notice.
    await eventually(() => expect(remote.hasAnswered).toBe(true))
    host.network.fallSilent()
    remote.type(ID, 'echo nobody hears this')
    expect(await sessions.reachesHost(ID)).toBe(false)
    // It may still arrive, and would be one text with the next.
    expect(sessions.inputRefusal(ID)).toContain('does not answer')
    host.network.answerAgain()
    await remote.isIn(ID, 'waiting')
    await remote.isTheSame(ID)
    expect(sessions.inputRefusal(ID)).toBeNull()
    expect(sessions.infos()[ID]).toMatchObject({ keysLostAt: expect.any(Number) })
  })

  test('comes back after a sleep that no connection outlives', async () => {
    const { sessions } = remote
    host.network.fallSilent()
    host.network.answerAgain()
    // 15 seconds times 3 unanswered keepalives is 45 seconds: one millisecond less keeps the
    // connection, and 45,000 gives it up.
    sessions.woke(44_999)
    expect(sessions.state(ID)).toBe('connected')
    sessions.woke(45_000)
    await remote.isIn(ID, 'waiting')
    await remote.isTheSame(ID)
  })

  test('keeps in the history what was printed in one go, and once what was printed while it was away', async () => {
    const { mirror } = remote
    // Anchored at both ends, so that the typed `seq` line, which holds the same word, isn't
    // counted.
    const kept = (part: string) => mirror.tail(ID, 2000).filter(row => new RegExp(`^${part} \\d+$`).test(row))
    for (const part of ['first', 'second', 'third']) {
      remote.type(ID, `seq -f '${part} %g' 20`)
      await remote.shows(ID, `${part} 20`)
    }
    expect(kept('first')).toHaveLength(20)
    // The loop holds the output back until the file `print` exists. That file is made only once
    // the connection is down, so all 1500 rows are printed while nobody is connected.
    remote.type(
      ID,
      "until [ -e print ]; do sleep 0.1; done; seq -f 'away %g' 1500; printf 'w%.0s' $(seq 100)",
    )
    // The end of the typed line must be on the screen before the server stops, or part of it might
    // never have reached the shell.
    await remote.shows(ID, 'seq 100)')
    await host.stopServer()
    await remote.isIn(ID, 'waiting')
    host.run('touch print')
    await host.startServer()
    await remote.isIn(ID, 'connected')
    await remote.shows(ID, 'away 1500')
    expect([kept('first').length, kept('third').length, kept('away').length]).toEqual([20, 20, 1500])
    expect(mirror.tail(ID, 2000).join('\n')).not.toContain('Reconnecting')
  })

  test('begins anew after its host did, below what it had printed', async () => {
    remote.type(ID, "seq -f 'before %g' 20")
    await remote.shows(ID, 'before 20')
    // What ends within seconds ends the session.
    await new Promise(resolve => setTimeout(resolve, 6000))
    host.run('tmux -L orvane kill-server')
    await remote.isIn(ID, 'waiting')
    await remote.isIn(ID, 'connected')
    // A new shell doesn't have the variable and prints `answer: .`. The echo of the typed line has
    // `$answer` before the dot, so it can't match.
    remote.type(ID, 'echo "answer: $answer."')
    await remote.shows(ID, 'answer: .')
    expect(remote.mirror.tail(ID, 100).filter(row => /^before \d+$/.test(row))).toHaveLength(20)
    expect(remote.sessions.infos()[ID]).toMatchObject({
      restartedAt: expect.any(Number),
      endedWithLine: false,
    })
  })

  test('tells how a shell becomes its connection, and goes on with the one it has', async () => {
    const { sessions } = remote
    const launcherOf = (id: string) => `${host.folder}/launchers/${id}.sh`
    const run = sessions.runOf(ID)
    for (const id of [ID, OTHER]) {
      // `ID` is connected already: it gets the same command, but its run and its launcher must
      // stay as they are. Only `OTHER` gets a launcher for the new host.
      expect(sessions.launchCommand(id, { host: 'elsewhere' })).toBe(`exec /bin/sh '${launcherOf(id)}'`)
    }
    expect([sessions.state(ID), sessions.runOf(ID)]).toEqual(['connected', run])
    expect(readFileSync(launcherOf(ID), 'utf8')).not.toContain('elsewhere')
    expect(sessions.state(OTHER)).toBe('connecting')
    expect(readFileSync(launcherOf(OTHER), 'utf8')).toContain('elsewhere')
    sessions.forget(OTHER)
  })

  test('has all colours, and says so', async () => {
    const printed: string[] = []
    remote.terminals.events.on('output', (_id, data) => printed.push(data))
    remote.type(ID, `printf '\\e[38;2;1;2;3m%s\\e[0m\\n' "$TERM $COLORTERM"`)
    await remote.shows(ID, 'tmux-256color truecolor')
    remote.type(ID, 'echo "[$CLAUDE_CODE_DISABLE_AGENT_VIEW]"')
    await remote.shows(ID, '[1]')
    // The typed line holds a backslash and an `e`, not the escape character, so only what `printf`
    // put out can match. The colour must arrive in full, not as the nearest of a smaller palette.
    expect(printed.join('')).toContain('\x1b[38;2;1;2;3m')
  })

  test('hands on what a program copies there', async () => {
    const copied: string[] = []
    remote.mirror.onCopied = (_, text) => copied.push(text)
    // OSC 52 is the terminal sequence by which a program sets the clipboard, with the text in
    // base64.
    remote.type(ID, `printf '\\033]52;c;%s\\007' ${btoa('from afar')}`)
    await eventually(() => expect(copied).toEqual(['from afar']))
  })

  test('ends with its shell there, and Enter connects again', async () => {
    remote.type(ID, 'exit')
    await remote.shows(ID, 'The session on build-box ended · Press Enter to connect again')
    // Input is refused once the shell has ended, so it can't reach the one that comes next.
    expect(remote.terminals.writeInput(ID, 'rm -r important')).toBe(false)
    remote.terminals.restartShell(ID)
    await remote.isIn(ID, 'connected')
    remote.type(ID, 'echo "answer: $answer."')
    await remote.shows(ID, 'answer: .')
    expect(remote.mirror.tail(ID, 100).join('\n')).toContain('The session on build-box ended')
  })
})

describe.runIf(hasSshHost)('on a host without tmux, over a connection that its sessions share', () => {
  let host: SshHost
  let remote: TestRemote
  beforeAll(async () => {
    // Where ssh's settings say no to `ControlPersist`, the launcher sets 60 seconds. Without that,
    // the shared connection would end with the session that opened it.
    host = await SshHost.start({ isWithoutTmux: true, persists: 'no' })
    remote = new TestRemote(host)
    // The order counts: `ID` connects first and carries the connection that `OTHER` then uses.
    await remote.open(ID)
    await remote.open(OTHER)
  })
  afterAll(async () => {
    await remote.dispose()
    await host.dispose()
  })

  test('a session outlives the silence of its line, a sleep, and the session that connected first', async () => {
    const { sessions, copies, terminals } = remote
    copies.start([])
    await eventually(() => expect(remote.hasAnswered).toBe(true))
    host.network.fallSilent()
    expect(await sessions.reachesHost(OTHER)).toBe(false)
    // Reset, so that the wait below needs a new answer and not the one from before the silence.
    remote.hasAnswered = false
    host.network.answerAgain({ revive: true })
    await eventually(() => expect(remote.hasAnswered).toBe(true))
    await sessions.retryAll('stale')
    await remote.isTheSame(OTHER)
    const first = sshOf(host, ID)
    terminals.killTerminal(ID)
    // Signal 0 only asks whether the process exists, and throws once it is gone.
    await eventually(() => expect(() => process.kill(first, 0)).toThrow())
    // By this, whoever closes the session knows that nothing goes on there.
    expect(sessions.hostPid(ID)).toEqual(expect.any(Number))
    const next = remote.start()
    expect([next.hostPid(ID), next.hasRun(ID)]).toEqual([sessions.hostPid(ID), true])
    expect(next.hasRun('a-new-one')).toBe(false)
    await remote.isTheSame(OTHER)
    expect(sessions.infos()[OTHER]).not.toHaveProperty('restartedAt')
  })

  test('what ran on a dead line ends once another takes its place', async () => {
    const left = remote.sessions.hostPid(OTHER)!
    // Switches to the alternate screen, which hides `answer=42`. That this text shows again at the
    // end proves that the new connection has left that screen.
    remote.type(OTHER, "printf '\\033[?1049h'")
    await eventually(() => expect(remote.mirror.screen(OTHER).join()).not.toContain('answer=42'))
    host.network.fallSilent()
    const ssh = sshOf(host, OTHER)
    process.kill(ssh, 'SIGKILL')
    await remote.isIn(OTHER, 'waiting')
    // The host hears nothing of the killed ssh while the network is silent, so what ran there
    // lives on until a new connection gets through.
    expect(() => process.kill(left, 0)).not.toThrow()
    await eventually(() => expect(sshOf(host, OTHER)).not.toBe(ssh))
    expect(remote.sessions.hostPid(OTHER)).toBe(left)
    host.network.answerAgain()
    // What dials into the silence would wait for an answer.
    process.kill(sshOf(host, OTHER), 'SIGKILL')
    await remote.isIn(OTHER, 'connected')
    await eventually(() => expect(() => process.kill(left, 0)).toThrow())
    await remote.shows(OTHER, 'answer=42')
    expect(remote.sessions.infos()[OTHER]).toMatchObject({ endedWithLine: true })
  })
})

test('only an ssh that the launcher has started is interrupted, with what it started itself', () => {
  const row = (pid: number, ppid: number) => ({ pid, ppid }) as Parameters<typeof sshTree>[0][number]
  const rows = [row(10, 1), row(20, 10), row(21, 20), row(22, 21), row(30, 1)]
  expect(sshTree(rows, 10, 20)).toEqual([20, 21, 22])
  expect(sshTree(rows, 10, 30)).toEqual([])
  // 0 stands for no ssh, and must give nothing: a signal to process 0 would go to the sender's
  // whole process group.
  expect(sshTree(rows, 10, 0)).toEqual([])
})
