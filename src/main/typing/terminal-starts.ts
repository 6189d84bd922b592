import { setTimeout as sleep } from 'node:timers/promises'
import { awaitsAnswer } from '../../shared/commands/prompt'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import type { InFront, InFrontReader } from './in-front'
import type { Connections } from './keyboard'

export const PTY_START_TIMEOUT_MS = 15_000
/**
 * Many clients give up on a request after a minute. Together with the time to type a prompt, one that opens a session
 * ends within 50 seconds.
 */
export const CLIENT_START_MS = 38_000
const STARTUP_MIN_MS = 1500
/** A program that rests for so long has started. */
const STARTUP_QUIET_MS = 2000
const STARTUP_TIMEOUT_MS = 60_000
/** An agent that isn't there so long after its terminal was started is no longer waited for. */
const AGENT_START_MS = 15_000
/** Between two programs of one command, the shell is back for less. */
const BACK_AT_PROMPT_MS = 1000
const POLL_MS = 200
/** Between two looks further apart than this, the computer slept. */
const LONGEST_LOOK_MS = 5000

interface TerminalStartsDependencies {
  terminals: Pick<TerminalManager, 'events' | 'hasTerminal'>
  mirror: Pick<TerminalMirror, 'inputBox' | 'inputLine' | 'hasExited' | 'showsBusy' | 'showsAwaitingInput'>
  /** As `AgentActivities.restsSince`. */
  restsSince(terminalId: string): number
  inFront: InFrontReader
  inputRefusal?: Connections['inputRefusal']
  restartedAt?: Connections['restartedAt']
  pace?: number | undefined
}

interface ExpectedStart {
  /** What the shell was started with, if anything. */
  command?: string | undefined
  /** The command starts an agent, perhaps after other programs. */
  startsAgent?: boolean
  timeoutMs?: number | undefined
  /** It runs on another machine, whose shell can't be told from other programs. */
  isRemote?: boolean
}

/** The main window starts the terminals of new sessions. Whoever wants to type there waits for them here. */
export class TerminalStarts {
  private readonly created = new Map<string, number>()
  private readonly entered = new Map<string, number>()

  constructor(private readonly deps: TerminalStartsDependencies) {
    const { events } = deps.terminals
    events.on('created', id => this.created.set(id, Date.now()))
    events.on('typed', (id, data) => {
      if (data.endsWith('\r') || data.endsWith('\n')) this.entered.set(id, Date.now())
    })
    events.on('exited', id => {
      this.created.delete(id)
      this.entered.delete(id)
    })
  }

  /** Whether the session has a terminal before the time is up. */
  waitForPty(sessionId: string, timeoutMs: number): Promise<boolean> {
    const { terminals } = this.deps
    return new Promise(resolve => {
      const finish = () => {
        clearTimeout(timer)
        terminals.events.off('created', created)
        resolve(terminals.hasTerminal(sessionId))
      }
      const created = (id: string) => {
        if (id === sessionId) finish()
      }
      const timer = setTimeout(finish, timeoutMs)
      terminals.events.on('created', created)
      if (terminals.hasTerminal(sessionId)) finish()
    })
  }

  /** Who reads what is typed there, once an agent has come that is only starting. `forAgent`: it is meant for nobody else. */
  readonly readerOnceStarted = async (sessionId: string, forAgent: boolean): Promise<InFront> => {
    const { inFront, pace = 1 } = this.deps
    let front = await inFront.read(sessionId)
    // Until a new shell has been given the session's command, it looks as if its agent had ended.
    const isMissing = front.isAgentUnready || front.hasAgentEnded || (forAgent && !front.agent)
    const mayBeStarting = isMissing || front.hasCursorInBox === false
    if (mayBeStarting && (await this.agentStarts(sessionId))) return inFront.read(sessionId)
    // People also start one by hand.
    for (const end = Date.now() + AGENT_START_MS * pace; front.isAgentUnready && Date.now() < end; ) {
      await sleep(POLL_MS * pace)
      front = await inFront.read(sessionId)
    }
    return front
  }

  /** Waits for the agent that a new terminal may begin with. Answers whether it came. */
  private readonly agentStarts = async (sessionId: string): Promise<boolean> => {
    const { restartedAt } = this.deps
    const begunAt = Math.max(this.created.get(sessionId) ?? 0, restartedAt?.(sessionId) ?? 0)
    const age = Date.now() - begunAt
    if (age >= AGENT_START_MS) return false
    const start = await this.waitForStartup(sessionId, { startsAgent: true, timeoutMs: AGENT_START_MS - age })
    return start === 'ready'
  }

  /** Waits until the shell, or what it was started with, takes input. */
  async waitForStartup(
    sessionId: string,
    { command, startsAgent, isRemote, timeoutMs = STARTUP_TIMEOUT_MS }: ExpectedStart,
  ): Promise<'ready' | 'ended' | 'taken' | 'slow'> {
    const { terminals, mirror, inFront, restsSince, pace = 1 } = this.deps
    let lookedAt = Date.now()
    let deadline = lookedAt + timeoutMs * pace
    const isInTime = () => {
      const now = Date.now()
      if (now - lookedAt > LONGEST_LOOK_MS) deadline += now - lookedAt
      lookedAt = now
      return now < deadline
    }
    await sleep(STARTUP_MIN_MS * pace)
    let programSeenAt = 0
    let promptSeenAt = 0
    while (isInTime() && terminals.hasTerminal(sessionId) && !mirror.hasExited(sessionId)) {
      const { agent, isShell, isAtPrompt, unreadable } = await inFront.read(sessionId)
      const now = Date.now()
      promptSeenAt = isAtPrompt ? promptSeenAt || now : 0
      programSeenAt = isShell ? 0 : programSeenAt || now
      const backSince = Math.max(promptSeenAt, this.enteredAt(sessionId))
      if ((command || startsAgent) && promptSeenAt > 0 && now - backSince >= BACK_AT_PROMPT_MS * pace)
        return 'ended'
      // No command has started that agent: it is another session's, in a tmux that terminals share.
      const isExpected = isRemote || (startsAgent && !command) || this.entered.has(sessionId)
      if (agent && !isExpected) return 'taken'
      const asks = awaitsAnswer(mirror.inputLine(sessionId).before)
      // Not every prompt can be told from other output.
      const isThere = startsAgent ? agent !== null : !asks && (command || isRemote ? !isShell : isShell)
      const isQuiet = now - Math.max(restsSince(sessionId), programSeenAt) >= STARTUP_QUIET_MS * pace
      // An agent that has drawn neither its input box nor a question yet is quiet because it still loads.
      const isDrawn =
        !agent ||
        unreadable ||
        mirror.inputBox(sessionId, agent) !== null ||
        mirror.showsAwaitingInput(sessionId)
      const isConnected = !this.deps.inputRefusal?.(sessionId)
      if (isConnected && isThere && isDrawn && isQuiet && !mirror.showsBusy(sessionId)) return 'ready'
      await sleep(POLL_MS * pace)
    }
    return 'slow'
  }

  /** When a line was last entered; endless before the first, which may yet come. */
  private enteredAt(sessionId: string): number {
    return this.entered.get(sessionId) ?? Number.POSITIVE_INFINITY
  }
}
