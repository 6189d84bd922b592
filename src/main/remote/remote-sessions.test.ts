import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { hasSshHost, SshHost } from '../../../test/ssh-host'
import type { RemoteTarget } from '../../shared/records/workspaces'
import { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import { announceShellEnds } from '../terminal/shell-end'
import { TerminalManager } from '../terminal/terminal-manager'
import { RemoteSessions } from './remote-sessions'

const ID = '0123-4567-89ab'

let host: SshHost
let terminals: TerminalManager
let mirror: TerminalMirror
let sessions: RemoteSessions

beforeAll(async () => {
  if (hasSshHost) host = await SshHost.start()
})
afterAll(() => host?.dispose())
afterEach(async () => {
  await terminals.killAll()
  mirror.disposeAll()
})

function connect(target: Partial<RemoteTarget> = {}) {
  terminals = new TerminalManager({ terminalData: (_id, _texts, taken) => taken(), terminalClear: () => {} })
  mirror = new TerminalMirror(terminals)
  announceShellEnds(terminals, mirror)
  sessions = new RemoteSessions({
    folder: `${host.folder}/launchers`,
    ssh: `${host.bin}/ssh`,
    terminalPid: id => terminals.shellPid(id),
    onState: () => {},
  })
  terminals.ownProgram = id => sessions.prepare(id, { host: 'build-box', ...target })
  terminals.events.on('output', (id, data) => sessions.noteOutput(id, data))
  terminals.events.on('exited', id => sessions.noteExited(id))
  mirror.attach(ID)
  terminals.createTerminal(ID, host.home, 80, 24)
}

const shows = (text: string, timeout = 20_000) =>
  vi.waitFor(() => expect(mirror.screen(ID).join('\n')).toContain(text), { timeout, interval: 50 })
const isIn = (state: string, timeout = 20_000) =>
  vi.waitFor(() => expect(sessions.state(ID)).toBe(state), { timeout, interval: 50 })

test.runIf(hasSshHost)('a session runs in the host’s tmux and comes back', { timeout: 60_000 }, async () => {
  connect()
  await isIn('connected')
  await shows('build-box>')
  terminals.writeInput(ID, 'answer=42; echo "$HOME"\r')
  await shows(host.home)

  host.endConnections()
  await isIn('waiting')
  await shows('Connection to build-box lost')
  await isIn('connected')
  terminals.writeInput(ID, 'echo "it is $answer"\r')
  await shows('it is 42')
  terminals.writeInput(ID, 'exit\r')
  await shows('The session on build-box ended · Press Enter to connect again')
})
