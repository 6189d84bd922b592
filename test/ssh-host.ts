import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createConnection, createServer, type Server, type Socket } from 'node:net'
import { userInfo } from 'node:os'
import { dirname, join } from 'node:path'
import { STAND_INS } from './stand-ins'

const SSHD = ['/usr/sbin/sshd', '/usr/local/sbin/sshd', '/opt/homebrew/sbin/sshd'].find(existsSync)

/** Only root's sshd can open terminals where they don't belong to the group "tty", as in some containers. */
const opensTerminals =
  process.getuid?.() === 0 ||
  !existsSync('/proc/mounts') ||
  /^devpts .*\bgid=/m.test(readFileSync('/proc/mounts', 'utf8'))

/** Tests that need another machine are skipped without these programs, which `npm test` installs where it may. */
export const hasSshHost =
  opensTerminals &&
  SSHD !== undefined &&
  ['ssh', 'ssh-keygen', 'tmux'].every(name => spawnSync('which', [name]).status === 0)
if (!hasSshHost)
  console.warn(
    'Tests with other machines are skipped: they need ssh, sshd and tmux, and /dev/pts with the group "tty".',
  )

/** Asks before it does what it is told. */
const AGENT_SCRIPT = `export default async agent => {
  for (;;) {
    const text = await agent.message()
    const options = [{ label: 'All of them' }, { label: 'The oldest' }]
    const chosen = text.startsWith('Ask') && (await agent.choose('question', { question: 'Which logs?', options }))
    if (await agent.work(text.startsWith('Slowly') ? 3000 : 100)) agent.answer(chosen === false ? 'Done: ' + text : 'Cleared: ' + options[chosen].label)
  }
}`

const LOG_IN = `#!/bin/bash
export SHELL=/bin/bash
[ -z "$SSH_ORIGINAL_COMMAND" ] && exec -l /bin/bash
command=$SSH_ORIGINAL_COMMAND
unset SSH_ORIGINAL_COMMAND
exec /bin/bash -c "$command"
`

interface HostKind {
  /** Nothing there outlives its connection. */
  isWithoutTmux?: boolean
  /** How long a shared connection goes on without a session; by ssh's own default it ends with its first one. */
  persists?: string
}

/**
 * A machine that is reached over ssh: a real server and a real tmux, on this machine, with a home folder of its own. What
 * goes there passes through a network that can be cut.
 */
export class SshHost {
  /** Sockets lie in it, for whose paths a Mac's own temporary folder is too long. */
  readonly folder = realpathSync(mkdtempSync('/tmp/orvane-host-'))
  /** The home folder there. */
  readonly home = join(this.folder, 'home')
  /** A folder for the PATH in which "ssh" knows the host by the name "build-box". */
  readonly bin = join(this.folder, 'bin')
  readonly network = new Network()
  private server: ChildProcess | undefined
  private port = 0

  static async start(kind: HostKind = {}): Promise<SshHost> {
    const host = new SshHost()
    host.port = await freePort()
    await host.network.open(host.port)
    host.configure(await freePort(), kind)
    await host.startServer()
    return host
  }

  private configure(forwarded: number, { isWithoutTmux = false, persists = '600' }: HostKind): void {
    const { folder, home, bin } = this
    for (const path of [home, bin]) mkdirSync(path)
    for (const key of ['host', 'login']) {
      execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', join(folder, key)])
    }
    const environment = `HOME=${home} TMUX_TMPDIR=${folder}`
    const server = [
      `ListenAddress 127.0.0.1:${this.port}`,
      `HostKey ${join(folder, 'host')}`,
      `AuthorizedKeysFile ${join(folder, 'login.pub')}`,
      `PidFile ${join(folder, 'sshd.pid')}`,
      'StrictModes no',
      'PermitRootLogin yes',
      'PasswordAuthentication no',
      'KbdInteractiveAuthentication no',
      `SetEnv ${environment}`,
      // The start files are for bash, whichever shell the account has.
      `ForceCommand ${join(bin, 'log-in')}`,
    ]
    writeFileSync(join(bin, 'log-in'), LOG_IN, { mode: 0o755 })
    writeFileSync(join(folder, 'sshd_config'), `${server.join('\n')}\n`)
    const client = [
      'Host build-box',
      '  HostName 127.0.0.1',
      `  Port ${this.network.port}`,
      `  User ${userInfo().username}`,
      `  IdentityFile ${join(folder, 'login')}`,
      '  IdentitiesOnly yes',
      `  UserKnownHostsFile ${join(folder, 'known_hosts')}`,
      '  StrictHostKeyChecking accept-new',
      '  LogLevel ERROR',
      // As people have it who log in there by hand. Only one connection at a time gets the port.
      '  RemoteCommand tmux new-session -A -s by-hand',
      '  RequestTTY force',
      `  LocalForward ${forwarded} 127.0.0.1:22`,
      '  ExitOnForwardFailure yes',
      '  ControlMaster auto',
      `  ControlPath ${folder}/shared-%C`,
      `  ControlPersist ${persists}`,
    ]
    writeFileSync(join(folder, 'ssh_config'), `${client.join('\n')}\n`)
    // ssh reads its settings from the account's own home folder, whatever HOME says.
    const ssh = execFileSync('which', ['ssh'], { encoding: 'utf8' }).trim()
    writeFileSync(join(bin, 'ssh'), `#!/bin/sh\nexec ${ssh} -F ${join(folder, 'ssh_config')} "$@"\n`)
    chmodSync(join(bin, 'ssh'), 0o755)
    const programs = isWithoutTmux ? this.programsButTmux() : `${dirname(process.execPath)}:$PATH`
    const profile = [
      "PS1='build-box> '",
      `PATH="${STAND_INS}:${programs}"`,
      `ORVANE_AGENT_SCRIPT=${join(home, 'agent.mjs')}`,
    ]
    writeFileSync(join(home, '.profile'), `${profile.join('\n')}\nexport PS1 ORVANE_AGENT_SCRIPT\n`)
    writeFileSync(join(home, '.bashrc'), "PS1='build-box> '\n")
    writeFileSync(join(home, 'agent.mjs'), AGENT_SCRIPT)
  }

  private programsButTmux(): string {
    const folder = join(this.folder, 'programs')
    mkdirSync(folder)
    for (const place of [
      dirname(process.execPath),
      '/usr/local/bin',
      '/usr/bin',
      '/bin',
      '/usr/sbin',
      '/sbin',
    ]) {
      for (const name of existsSync(place) ? readdirSync(place) : []) {
        const link = join(folder, name)
        if (name !== 'tmux' && !existsSync(link)) symlinkSync(join(place, name), link)
      }
    }
    return folder
  }

  async startServer(): Promise<void> {
    // sshd wants this folder when root starts it.
    if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true, mode: 0o755 })
    const log = join(this.folder, 'sshd.log')
    this.server = spawn(SSHD!, ['-D', '-f', join(this.folder, 'sshd_config'), '-E', log], { stdio: 'ignore' })
    await until(() => existsSync(log) && readFileSync(log, 'utf8').includes('Server listening'), 'sshd')
  }

  /** The server and all its connections end; what runs in tmux goes on. */
  async stopServer(): Promise<void> {
    const server = this.server!
    // A test that failed may have left it stopped.
    if (server.exitCode !== null || server.signalCode !== null) return
    const ended = once(server, 'exit')
    this.endConnections()
    server.kill()
    await ended
  }

  /** As after a restart of the machine, nothing of what ran there is left. */
  async restart(): Promise<void> {
    await this.stopServer()
    this.run('tmux -L orvane kill-server; tmux kill-server')
    await this.startServer()
  }

  /** Kills the server's processes behind the connections that are open. Some end by themselves when others do. */
  endConnections(): void {
    spawnSync('kill', ['-KILL', ...connectionsOf(this.server!.pid!).map(String)])
  }

  /** Runs a command line there, without the network between. */
  run(command: string): string {
    const env = { PATH: process.env['PATH'], HOME: this.home, TMUX_TMPDIR: this.folder, SHELL: '/bin/bash' }
    const { stdout } = spawnSync('/bin/bash', ['-lc', command], { env, cwd: this.home, encoding: 'utf8' })
    return stdout.trim()
  }

  async dispose(): Promise<void> {
    this.run('tmux -L orvane kill-server; tmux kill-server')
    await this.stopServer()
    this.network.close()
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 10 })
  }
}

/** Passes on what goes to the host, until it is told otherwise. */
class Network {
  port = 0
  /** How long everything is on its way, in each direction. */
  delayMs = 0
  private server: Server | undefined
  private readonly lines = new Set<Socket>()
  private isSilent = false

  open(target: number): Promise<void> {
    this.server = createServer(client => {
      const host = createConnection(target, '127.0.0.1')
      for (const [from, to] of [
        [client, host],
        [host, client],
      ] as const) {
        this.lines.add(from)
        from.on('error', () => {})
        const pass = (data: Buffer) => void (from.isPaused() || to.write(data))
        from.on('data', data => (this.delayMs ? setTimeout(pass, this.delayMs, data) : pass(data)))
        from.once('close', () => {
          this.lines.delete(from)
          to.destroy()
        })
      }
      if (this.isSilent) this.hold([client, host])
    })
    return new Promise(resolve => {
      this.server!.listen(0, '127.0.0.1', () => {
        this.port = (this.server!.address() as { port: number }).port
        resolve()
      })
    })
  }

  /** Nothing passes any more, and nobody is told. */
  fallSilent(): void {
    this.isSilent = true
    this.hold(this.lines)
  }

  /** New connections pass. Those that stood before are dead, also without a word, unless they are to go on. */
  answerAgain({ revive = false } = {}): void {
    this.isSilent = false
    if (revive) for (const line of this.lines) line.resume()
  }

  close(): void {
    for (const line of this.lines) line.destroy()
    this.server?.close()
  }

  private hold(lines: Iterable<Socket>): void {
    for (const line of lines) line.pause()
  }
}

/** The server's processes below this one. It has two for each connection, except for root. */
function connectionsOf(server: number): number[] {
  const table = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,comm='], { encoding: 'utf8' })
  const rows = table.split('\n').map(line => line.trim().split(/\s+/))
  const below = (parent: number): number[] =>
    rows
      .filter(([, ppid, name]) => Number(ppid) === parent && name!.includes('sshd'))
      .flatMap(([pid]) => [Number(pid), ...below(Number(pid))])
  return below(server)
}

export async function until(condition: () => unknown, what: string, timeoutMs = 15_000): Promise<void> {
  const end = Date.now() + timeoutMs
  while (!(await condition())) {
    if (Date.now() > end) throw new Error(`Waited in vain for ${what}`)
    await new Promise(resolve => setTimeout(resolve, 25))
  }
}

function freePort(): Promise<number> {
  return new Promise(resolve => {
    const server = createServer().listen(0, '127.0.0.1', () => {
      const { port } = server.address() as { port: number }
      server.close(() => resolve(port))
    })
  })
}
