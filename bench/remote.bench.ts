/*
 * Measures how long this process is held up while twenty terminals are connected to a test host by
 * SSH and its network fails. Each terminal runs the program that `sessions.prepare` gives it; its
 * output and the answers that the transcript copies get are both reported back to `sessions`. The
 * network first falls silent for a while, then it answers again and the sessions are told of a
 * long sleep. Where there is no SSH host, the result is empty.
 */
import { readFileSync } from 'node:fs'
import { constants, setPriority } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { TranscriptCopies } from '../src/main/remote/agents/transcript-copies'
import { RemoteSessions } from '../src/main/remote/connection/remote-sessions'
import { KeptConnections } from '../src/main/remote/ssh/kept-connections'
import { TerminalManager } from '../src/main/terminal/terminal-manager'
import { hasSshHost, SshHost, until } from '../test/ssh-host'
import { longestPause } from './longest-pause'
import type { Measurement } from './measurement'
import { startAside } from './start-aside'

const SESSIONS = 20
const SILENCE_MS = 12_000
const A_NIGHT_MS = 8 * 3_600_000

/** How long the terminals wait for sessions on a machine that is in trouble. */
export default async function remote(): Promise<Measurement[]> {
  if (!hasSshHost) return []
  await startAside()
  const host = await SshHost.start()
  // What the other machine does isn't to take this one's processors from the terminals.
  setPriority(Number(readFileSync(`${host.folder}/sshd.pid`, 'utf8')), constants.priority.PRIORITY_LOW)
  const ssh = `${host.bin}/ssh`
  const terminals = new TerminalManager({ terminalData: (_id, _texts, taken) => taken(), terminalClear() {} })
  const sessions = new RemoteSessions({
    folder: `${host.folder}/launchers`,
    ssh,
    terminalPid: id => terminals.shellPid(id),
    typedAt: id => terminals.typedAt(id),
    onState() {},
  })
  // Has to be set before the first terminal is created below, since that is how a terminal comes
  // by its connection.
  terminals.ownProgram = id => sessions.prepare(id, { host: 'build-box' })
  terminals.events.on('output', (id, data) => sessions.noteOutput(id, data))
  // Starting at 10 keeps every id at eight digits, from 10000000 to 29000000.
  const ids = Array.from({ length: SESSIONS }, (_, index) => `${index + 10}000000`)
  const connections = new KeptConnections(ssh)
  let hasAnswered = false
  const copies = new TranscriptCopies({
    folder: `${host.folder}/copies`,
    connections,
    sessions: () =>
      ids.map(sessionId => ({
        sessionId,
        target: { host: 'build-box' },
        hostPid: null,
        busyAt: sessions.printedAt(sessionId),
      })),
    onConversation() {},
    onStartChanged() {},
    onAnswer: (...answer) => {
      hasAnswered = true
      sessions.noteAnswer(...answer)
    },
    runTimeoutMs: SILENCE_MS,
  })
  const areConnected = () => ids.every(id => sessions.state(id) === 'connected')
  try {
    for (const id of ids) {
      terminals.createTerminal(id, host.home)
      // Servers turn away who knocks too often at once.
      await until(() => sessions.state(id) === 'connected', 'a connection')
    }
    copies.start([])
    // The copies must have reached the host once, or the silence would begin before they were at
    // work.
    await until(() => hasAnswered, 'an answer', 60_000)
    host.network.fallSilent()
    const silent = await longestPause(() => sleep(SILENCE_MS))
    host.network.answerAgain()
    const woken = await longestPause(async () => {
      sessions.woke(A_NIGHT_MS)
      // Some connection has to be seen as lost first. Right after `woke` all might still count as
      // connected, and the next wait would end before anything had happened.
      await until(() => ids.some(id => sessions.state(id) === 'waiting'), 'lost connections')
      await until(areConnected, 'all connections', 60_000)
    })
    const name = `${SESSIONS} sessions on another machine`
    return [
      { name: `${name} that stops answering: longest pause`, value: silent, unit: 'ms', atMost: 20 },
      { name: `${name}, after a long sleep: longest pause`, value: woken, unit: 'ms', atMost: 20 },
    ]
  } finally {
    // The copies work through the connections, so they stop before these are dropped. The host
    // goes last, after everything that talks to it.
    copies.stop()
    connections.drop(['build-box'])
    await terminals.killAll()
    await host.dispose()
  }
}
