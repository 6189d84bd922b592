/*
 * Runs real terminals whose shells are opened through the ssh of a test host, and wires them to
 * the session state, a readable screen and the transcript copies. Terminal output goes to the
 * sessions, which tell each connection's state; the copies look only at connected sessions and
 * report answers back to them. Tests call `open` first, since `isTheSame` relies on the shell
 * variable that it sets, and `dispose` at the end.
 */
import { expect } from 'vitest'
import { eventually } from '../../../../test/eventually'
import type { SshHost } from '../../../../test/ssh-host'
import { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import { announceShellEnds } from '../../terminal/shell-end'
import { TerminalManager } from '../../terminal/terminal-manager'
import { TranscriptCopies } from '../agents/transcript-copies'
import { KeptConnections } from '../ssh/kept-connections'
import { RemoteSessions } from './remote-sessions'

/** Terminals whose sessions run on another machine, by the ids that the test gives them. */
export class TestRemote {
  readonly terminals = new TerminalManager({
    terminalData: (_id, _texts, taken) => taken(),
    terminalClear: () => {},
  })
  readonly mirror = new TerminalMirror(this.terminals)
  readonly sessions: RemoteSessions
  readonly copies: TranscriptCopies
  hasAnswered = false
  private readonly connections: KeptConnections
  /**
   * Numbers the questions of `isTheSame`, so that an earlier answer still on the screen can't pass
   * for a new one.
   */
  private questions = 0

  constructor(private readonly host: SshHost) {
    const { terminals, mirror } = this
    announceShellEnds(terminals, mirror)
    this.sessions = this.start()
    terminals.ownProgram = id => this.sessions.prepare(id, { host: 'build-box' })
    terminals.events.on('output', (id, data) => this.sessions.noteOutput(id, data))
    terminals.events.on('exited', id => this.sessions.noteExited(id))
    this.connections = new KeptConnections(`${host.bin}/ssh`)
    this.copies = new TranscriptCopies({
      folder: `${host.folder}/copies`,
      connections: this.connections,
      sessions: () =>
        terminals
          .listTerminalIds()
          .filter(id => this.sessions.state(id) === 'connected')
          .map(sessionId => ({
            sessionId,
            target: { host: 'build-box' },
            hostPid: this.sessions.hostPid(sessionId),
            busyAt: this.sessions.printedAt(sessionId),
          })),
      onConversation: () => {},
      onStartChanged: () => {},
      onAnswer: (...answer) => {
        this.hasAnswered = true
        this.sessions.noteAnswer(...answer)
      },
      tickMs: 300,
      runTimeoutMs: 5000,
    })
  }

  /** What a start of Orvane knows of the sessions. */
  start(): RemoteSessions {
    // A second call gives another instance over the same launcher folder and terminals, while the
    // listeners of the constructor go on feeding `this.sessions`.
    const { terminals, host } = this
    return new RemoteSessions({
      folder: `${host.folder}/launchers`,
      ssh: `${host.bin}/ssh`,
      terminalPid: id => terminals.shellPid(id),
      typedAt: id => terminals.typedAt(id),
      onState: () => {},
      pace: 0.3,
    })
  }

  /** Opens a session, whose shell then knows the answer. */
  async open(id: string): Promise<void> {
    this.mirror.attach(id)
    this.terminals.createTerminal(id, this.host.home, 80, 24)
    await this.isIn(id, 'connected')
    // The connection is reported apart from the shell's prompt, so typing waits for both.
    await this.shows(id, 'build-box>')
    this.type(id, 'answer=42')
    await this.shows(id, 'answer=42')
  }

  type(id: string, line: string): void {
    this.terminals.writeInput(id, `${line}\r`)
  }

  shows(id: string, text: string): Promise<void> {
    // Rows are joined by line breaks, so a text that wraps onto a second row isn't found.
    return eventually(() => expect(this.mirror.screen(id).join('\n')).toContain(text))
  }

  isIn(id: string, state: string): Promise<void> {
    return eventually(() => expect(this.sessions.state(id)).toBe(state))
  }

  /** The shell is still the one that was opened. */
  async isTheSame(id: string): Promise<void> {
    await this.isIn(id, 'connected')
    const question = ++this.questions
    // The typed line shows `$answer` itself, so its echo can't match. Only the shell that was
    // given the variable prints "answer 1 is still 42"; a new one would leave the end empty.
    this.type(id, `echo "answer ${question} is still $answer"`)
    await this.shows(id, `answer ${question} is still 42`)
  }

  async dispose(): Promise<void> {
    // The copies stop before the connections that they use are dropped. The tmux server goes last,
    // because its sessions can outlive the terminals that showed them.
    this.copies.stop()
    this.host.network.answerAgain()
    this.connections.drop(['build-box'])
    await this.terminals.killAll()
    this.mirror.disposeAll()
    this.host.run('tmux -L orvane kill-server')
  }
}
