/*
 * Drives a session in a terminal here against an ssh server, breaks the connection in several ways
 * and expects the same remote shell back. Before each test the terminals, the mirror with the
 * screen, RemoteSessions and the transcript copies are wired together, and a variable is set in
 * the remote shell as a mark. The last test needs no host and checks which processes sshTree
 * picks.
 */
import { readFileSync } from 'node:fs'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { eventually } from '../../../test/eventually'
import { hasSshHost, SshHost } from '../../../test/ssh-host'
import type { RemoteTarget } from '../../shared/records/workspaces'
import { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import { announceShellEnds } from '../terminal/shell-end'
import { TerminalManager } from '../terminal/terminal-manager'
import { KeptConnections } from './kept-connections'
import { RemoteSessions, sshTree } from './remote-sessions'
import { TranscriptCopies } from './transcript-copies'

const ID = '0123-4567-89ab'
const TARGET: RemoteTarget = { host: 'build-box' }

describe.runIf(hasSshHost)('a session on another machine', () => {
  let host: SshHost
  let terminals: TerminalManager
  let mirror: TerminalMirror
  let sessions: RemoteSessions
  let copies: TranscriptCopies
  let connections: KeptConnections
  let hasAnswered = false

  beforeAll(async () => {
    host = await SshHost.start()
  })
  afterAll(() => host.dispose())

  beforeEach(async () => {
    terminals = new TerminalManager({
      // Output counts as taken at once, since nothing here draws it.
      terminalData: (_id, _texts, taken) => taken(),
      terminalClear: () => {},
    })
    mirror = new TerminalMirror(terminals)
    announceShellEnds(terminals, mirror)
    sessions = new RemoteSessions({
      folder: `${host.folder}/launchers`,
      ssh: `${host.bin}/ssh`,
      terminalPid: id => terminals.shellPid(id),
      typedAt: id => terminals.typedAt(id),
      onState: () => {},
      pace: 0.3,
    })
    // Set before createTerminal, so that the terminal starts the session's launcher.
    terminals.ownProgram = id => sessions.prepare(id, TARGET)
    terminals.events.on('output', (id, data) => sessions.noteOutput(id, data))
    terminals.events.on('exited', id => sessions.noteExited(id))
    connections = new KeptConnections(`${host.bin}/ssh`)
    copies = new TranscriptCopies({
      folder: `${host.folder}/copies`,
      connections,
      sessions: () => (sessions.isAnyConnected ? [{ sessionId: ID, target: TARGET }] : []),
      onConversation: () => {},
      // An answer to the copies also tells RemoteSessions that the host was heard from.
      onAnswer: (...answer) => {
        hasAnswered = true
        sessions.noteAnswer(...answer)
      },
      tickMs: 300,
      runTimeoutMs: 5000,
    })
    // Attached before the terminal exists, so the first output reaches the screen as well.
    mirror.attach(ID)
    terminals.createTerminal(ID, host.home, 80, 24)
    await isIn('connected')
    await shows('build-box>')
    // The variable lives only in this remote shell, which is how isTheSame tells it from a new
    // one.
    type('answer=42')
    await shows('answer=42')
  })
  // The network has to answer again before the host is tidied up. Each test uses the same ID, so
  // without kill-server the next would join the tmux session that this one left.
  afterEach(async () => {
    copies.stop()
    host.network.answerAgain()
    connections.drop(['build-box'])
    await terminals.killAll()
    mirror.disposeAll()
    host.run('tmux -L orvane kill-server')
  })

  const type = (line: string) => terminals.writeInput(ID, `${line}\r`)
  const shows = (text: string) => eventually(() => expect(mirror.screen(ID).join('\n')).toContain(text))
  const isIn = (state: string) => eventually(() => expect(sessions.state(ID)).toBe(state))
  const isTheSame = async () => {
    await isIn('connected')
    type('echo "it is still $answer"')
    await shows('it is still 42')
  }

  const killHere = () => {
    // The launcher keeps the process number of its current ssh in this file.
    process.kill(Number(readFileSync(`${host.folder}/launchers/${ID}.sh.ssh`, 'utf8')), 'SIGKILL')
  }

  test.each([
    ['on the server', () => host.endConnections()],
    ['here', killHere],
  ])('comes back after its process %s was killed', async (_, kill) => {
    kill()
    await isIn('waiting')
    await shows('Connection to build-box lost')
    await isTheSame()
  })

  test('comes back at once when the server does and the person asks, with what was typed meanwhile', async () => {
    await host.stopServer()
    await isIn('waiting')
    expect(sessions.inputRefusal(ID)).toContain('dropped')
    // The waits are 1, 2 and then 5 seconds, so two tries have failed by now. The longer wait
    // leaves time to start the server and see retry cut it short.
    await shows('Reconnecting in 5s')
    // The sum keeps the typed line apart from its result: "23" appears only when the shell has run
    // it. Exactly one such row means that it was neither lost nor sent twice.
    type('echo "typed $((20 + 3)) times"')
    await host.startServer()
    expect(await sessions.retry(ID, 'person')).toBe(true)
    await isTheSame()
    expect(mirror.screen(ID).filter(row => row.startsWith('typed 23 times'))).toHaveLength(1)
  })

  test('comes back when a network does that fell silent without a word, and says what may be lost', async () => {
    copies.start([])
    // Waits for an answer first, so the silence falls on a host that was heard from.
    await eventually(() => expect(hasAnswered).toBe(true))
    host.network.fallSilent()
    type('echo nobody hears this')
    expect(await sessions.reachesHost(ID)).toBe(false)
    host.network.answerAgain()
    await isIn('waiting')
    await isTheSame()
    // What was typed into the silence may not have arrived, and keysLostAt says so.
    expect(sessions.infos()[ID]).toMatchObject({ keysLostAt: expect.any(Number) })
  })

  test('comes back after a sleep that no connection outlives', async () => {
    host.network.fallSilent()
    host.network.answerAgain()
    // The limit is the launcher's keepalive, 15 seconds times 3: one millisecond less leaves the
    // connection alone.
    sessions.woke(44_999)
    expect(sessions.state(ID)).toBe('connected')
    sessions.woke(45_000)
    await isIn('waiting')
    await isTheSame()
  })

  test('keeps what was printed in one go in the history', async () => {
    // Three times 20 rows are more than the 24 of the screen, so the first ones can only be found
    // in the history. The pattern takes whole rows and so skips the typed command.
    for (const part of ['first', 'second', 'third']) {
      type(`seq -f '${part} %g' 20`)
      await shows(`${part} 20`)
    }
    const history = mirror.tail(ID, 100)
    expect(history.filter(row => /^first \d+$/.test(row))).toHaveLength(20)
  })

  test('has all colours, and says so', async () => {
    const printed: string[] = []
    terminals.events.on('output', (_id, data) => printed.push(data))
    type(`printf '\\e[38;2;1;2;3m%s\\e[0m\\n' "$TERM $COLORTERM"`)
    await shows('tmux-256color truecolor')
    // The raw sequence must arrive with its three colour values unchanged. The typed line has "\e"
    // spelled out, so only what printf printed can match.
    expect(printed.join('')).toContain('\x1b[38;2;1;2;3m')
  })

  test('ends with its shell there, and Enter connects again', async () => {
    type('exit')
    await shows('The session on build-box ended · Press Enter to connect again')
    // Nothing may be typed into a session that has ended.
    expect(terminals.writeInput(ID, 'rm -r important')).toBe(false)
    terminals.restartShell(ID)
    await isIn('connected')
    type('echo "answer: $answer."')
    // The variable is empty, so this is a new shell and not the old one.
    await shows('answer: .')
  })
})

test('only an ssh that the launcher has started is interrupted, with what it started itself', () => {
  const row = (pid: number, ppid: number) => ({ pid, ppid }) as Parameters<typeof sshTree>[0][number]
  const rows = [row(10, 1), row(20, 10), row(21, 20), row(22, 21), row(30, 1)]
  // Process 20 is a child of the launcher, 10, and brings its descendants 21 and 22. Process 30
  // has another parent and 0 is not in the list, so both give nothing.
  expect(sshTree(rows, 10, 20)).toEqual([20, 21, 22])
  expect(sshTree(rows, 10, 30)).toEqual([])
  expect(sshTree(rows, 10, 0)).toEqual([])
})
