import { randomUUID } from 'node:crypto'
import type { CommandRewrite, DetectedCliSession } from '../../shared/agent-links'
import { commandIn, isQuotable } from '../../shared/commands/agent-folder'
import { CONVERSATION_ID } from '../../shared/conversation-ids'
import { findWorkspace } from '../../shared/records/lists'
import { DEFAULT_LOOP_DETECTION, type LoopDetectionConfig } from '../../shared/records/settings'
import type { LoopProject, LoopSession, LoopState, LoopStatus } from '../../shared/schedule/loops'
import { realPath } from '../disk/paths'
import { type RecordStore, storedSettings, storedWorkspaces } from '../records/store'
import type { TerminalManager } from '../terminal/terminal-manager'
import { LoopCounter, type LoopIteration } from './loop-counter'

const QUIET_READY_MS = 1500
const STOPPED_IDLE_MS = 120_000
/** What is printed so soon after a change of the size is the same screen, drawn again. */
const REDRAW_MS = 500
const MAX_RECENT_LOOPS = 50

interface LoopManagerDependencies {
  store: RecordStore
  terminals: Pick<TerminalManager, 'onOutput' | 'writeToTerminal' | 'events'>
  /** Gives a start command a conversation id of ours; null when it can't have one. */
  rewriteCommand(command: string): CommandRewrite | null
  /** Where a conversation of Claude Code ran, which may be elsewhere than in the project; null when there is none. */
  conversationFolder(id: string, projectFolder: string): Promise<string | null>
  /** Where the shell of a terminal stands, if that can be told. */
  shellFolder(terminalId: string): Promise<string | null>
  /** Ends what runs in a terminal and leaves a shell in front, or fails with a sentence for the person. */
  freeShell(terminalId: string, folder: string): Promise<void>
  /** Nobody else types into the terminal meanwhile. */
  inTypingLane<Result>(terminalId: string, work: () => Promise<Result>): Promise<Result>
  /** Called after every change that a page shows. */
  push(update: { state: LoopState }): void
}

/** What is known of a loop's terminal without asking the store, since all output of all terminals passes here. */
interface LoopTerminal {
  /** Null before the first output of this run of Orvane. */
  status: LoopStatus | null
  resizedAt?: number
  quiet?: NodeJS.Timeout
  idle?: NodeJS.Timeout
}

/** Keeps the projects in which agents repeat a task, each with a terminal of its own, and counts their rounds. */
export class LoopManager {
  private readonly terminals = new Map<string, LoopTerminal>()
  private readonly counter: LoopCounter
  private readonly restarting = new Map<string, Promise<LoopSession | null>>()
  private config: LoopDetectionConfig

  constructor(private readonly deps: LoopManagerDependencies) {
    this.config = this.getConfig()
    this.counter = new LoopCounter(this.config, iteration => this.counted(iteration))
    for (const { terminalId } of this.sessions()) this.terminals.set(terminalId, { status: null })
    deps.terminals.onOutput = this.handleOutput
    deps.terminals.events.on('resized', id => {
      const terminal = this.terminals.get(id)
      if (terminal) terminal.resizedAt = Date.now()
    })
  }

  getState(): LoopState {
    return { projects: this.projects(), sessions: this.sessions() }
  }

  /** Makes a workspace a loop project, unless it is one or is gone. */
  promote(workspaceId: string): LoopState {
    const { store } = this.deps
    const workspace = findWorkspace(storedWorkspaces(store), workspaceId)
    const projects = this.projects()
    if (!workspace || projects.some(({ sourceWorkspaceId }) => sourceWorkspaceId === workspaceId)) {
      return this.getState()
    }
    const { name, path } = workspace
    const project = { id: randomUUID(), name, path, sourceWorkspaceId: workspaceId, createdAt: Date.now() }
    store.set('loopProjects', [...projects, project])
    return this.push()
  }

  /** Names the project's terminal, which the page then starts. Null without such a project. */
  openTerminal(loopProjectId: string): LoopSession | null {
    if (!this.projects().some(({ id }) => id === loopProjectId)) return null
    const sessions = this.sessions()
    let session = sessions.find(session => session.loopProjectId === loopProjectId)
    if (!session) {
      const now = Date.now()
      session = {
        id: randomUUID(),
        loopProjectId,
        terminalId: randomUUID(),
        cliToolName: 'claude',
        startedAt: now,
        ...noRounds(now),
      }
      this.deps.store.set('loopSessions', [...sessions, session])
      this.terminals.set(session.terminalId, { status: null })
    }
    this.push()
    return session
  }

  /** Forgets a project. What runs in its terminal goes on. */
  remove(loopProjectId: string): LoopState {
    const sessions = this.sessions()
    const removed = sessions.filter(session => session.loopProjectId === loopProjectId)
    this.deps.store.change({
      loopProjects: this.projects().filter(({ id }) => id !== loopProjectId),
      loopSessions: sessions.filter(session => !removed.includes(session)),
    })
    for (const { terminalId } of removed) {
      this.stopTimers(terminalId)
      this.terminals.delete(terminalId)
      this.counter.unregister(terminalId)
    }
    return this.push()
  }

  /**
   * Ends the agent of a loop and starts it again in its conversation; the rounds count from the beginning. Fails, and
   * changes nothing, when the agent can't be started. Null without such a loop.
   */
  restart(loopSessionId: string): Promise<LoopSession | null> {
    // A second click means the same restart.
    const current = this.restarting.get(loopSessionId)
    if (current) return current
    const restarted = this.restartNow(loopSessionId).finally(() => this.restarting.delete(loopSessionId))
    this.restarting.set(loopSessionId, restarted)
    return restarted
  }

  private async restartNow(loopSessionId: string): Promise<LoopSession | null> {
    const { terminals, freeShell, inTypingLane } = this.deps
    const find = () => this.sessions().find(({ id }) => id === loopSessionId)
    const terminalId = find()?.terminalId
    if (!terminalId) return null
    return inTypingLane(terminalId, async () => {
      const projects = this.projects()
      const folder = projects.find(({ id }) => id === find()?.loopProjectId)?.path
      if (!folder) return null
      await freeShell(terminalId, folder)
      const session = find()
      if (!session) return null
      const { command, link } = await this.startCommand(session, folder)
      if (!terminals.writeToTerminal(terminalId, `${command}\r`)) {
        throw new Error('The agent could not be started: its terminal has ended.')
      }
      this.stopTimers(terminalId)
      this.terminals.set(terminalId, { status: 'ready' })
      this.counter.reset(terminalId)
      return this.change(terminalId, session => {
        delete session.cliSessionId
        Object.assign(session, noRounds(Date.now()), link)
      })
    })
  }

  /** A conversation in which nobody has said anything can't be resumed, so there a new one begins. */
  private async startCommand(
    { terminalId, cliSessionId, cliToolName }: LoopSession,
    projectFolder: string,
  ): Promise<{ command: string; link: Partial<LoopSession> }> {
    const { conversationFolder, shellFolder } = this.deps
    const isId = cliSessionId && CONVERSATION_ID.test(cliSessionId)
    const folder = isId ? await conversationFolder(cliSessionId, projectFolder) : null
    if (folder) {
      const resume = `claude --resume ${cliSessionId}`
      // Claude Code finds a conversation only in the folder where that began.
      const isThere =
        !isQuotable(folder) ||
        (await realPath((await shellFolder(terminalId)) ?? '')) === (await realPath(folder))
      return { command: isThere ? resume : commandIn(folder, resume), link: { cliSessionId, cliToolName } }
    }
    const rewrite = this.deps.rewriteCommand('claude')
    if (!rewrite) return { command: 'claude', link: {} }
    const { command, ...link } = rewrite
    return { command, link: { cliSessionId: link.cliSessionId, cliToolName: link.cliToolName } }
  }

  getConfig(): LoopDetectionConfig {
    return { ...DEFAULT_LOOP_DETECTION, ...storedSettings(this.deps.store).loopDetection }
  }

  setConfig(config: LoopDetectionConfig): LoopDetectionConfig {
    const { store } = this.deps
    store.set('settings', { ...storedSettings(store), loopDetection: config })
    this.config = config
    this.counter.updateConfig(config)
    return config
  }

  /** A conversation was found for a terminal, which may be a loop's. */
  noteCliSession({ terminalId, cliSessionId, cliToolName }: DetectedCliSession): void {
    if (!this.terminals.has(terminalId)) return
    this.attempt(() =>
      this.write(terminalId, session => Object.assign(session, { cliSessionId, cliToolName })),
    )
  }

  /** Hears all output of all terminals. */
  private readonly handleOutput = (terminalId: string, data: string): void => {
    const terminal = this.terminals.get(terminalId)
    if (!terminal) return
    const now = Date.now()
    const isAtRest = terminal.status === 'ready' || terminal.status === 'stopped'
    if (isAtRest && Math.abs(now - (terminal.resizedAt ?? Number.NEGATIVE_INFINITY)) < REDRAW_MS) return
    this.attempt(() => this.counter.recordOutput(terminalId, data, now))
    if (terminal.status !== 'running') this.setStatus(terminalId, terminal, 'running', now)

    clearTimeout(terminal.quiet)
    clearTimeout(terminal.idle)
    terminal.quiet = setTimeout(() => {
      if (terminal.status !== 'stopped') this.setStatus(terminalId, terminal, 'ready')
    }, QUIET_READY_MS)
    terminal.idle = setTimeout(
      () => this.setStatus(terminalId, terminal, 'stopped'),
      this.config.stoppedIdleMs ?? STOPPED_IDLE_MS,
    )
  }

  private setStatus(terminalId: string, terminal: LoopTerminal, status: LoopStatus, now = Date.now()): void {
    terminal.status = status
    this.attempt(() =>
      this.write(terminalId, session => Object.assign(session, { status, statusSince: now })),
    )
    this.attempt(() => this.counter.recordStatus(terminalId, status, now))
    this.attempt(() => this.push())
  }

  private counted({ terminalId, index, at }: LoopIteration): void {
    this.change(terminalId, session => {
      session.loopCount = index
      session.lastLoopAt = at
      session.recentLoops = [...session.recentLoops, { index, at }].slice(-MAX_RECENT_LOOPS)
    })
  }

  stop(): void {
    for (const id of this.terminals.keys()) this.stopTimers(id)
    this.terminals.clear()
  }

  private stopTimers(terminalId: string): void {
    clearTimeout(this.terminals.get(terminalId)?.quiet)
    clearTimeout(this.terminals.get(terminalId)?.idle)
  }

  /** What comes with a terminal's output must not fail there, such as on a full disk. */
  private attempt(step: () => unknown): void {
    try {
      step()
    } catch (error) {
      console.error('[loops] What a loop did could not be kept:', error)
    }
  }

  private change(terminalId: string, change: (session: LoopSession) => void): LoopSession | null {
    const session = this.write(terminalId, change)
    if (session) this.push()
    return session
  }

  private write(terminalId: string, change: (session: LoopSession) => void): LoopSession | null {
    const sessions = this.sessions()
    const session = sessions.find(session => session.terminalId === terminalId)
    if (!session) return null
    change(session)
    this.deps.store.set('loopSessions', sessions)
    return session
  }

  private push(): LoopState {
    const state = this.getState()
    this.deps.push({ state })
    return state
  }

  private projects(): LoopProject[] {
    return this.deps.store.get('loopProjects') ?? []
  }

  private sessions(): LoopSession[] {
    return this.deps.store.get('loopSessions') ?? []
  }
}

function noRounds(
  now: number,
): Pick<LoopSession, 'status' | 'statusSince' | 'loopCount' | 'lastLoopAt' | 'recentLoops'> {
  return { status: 'ready', statusSince: now, loopCount: 0, lastLoopAt: null, recentLoops: [] }
}
