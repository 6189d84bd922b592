import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import type { AgentKind } from '../../shared/agents'
import { awaitsAnswer } from '../../shared/commands/prompt'
import type { FrontProgram } from '../agent-programs/front-programs'
import { isAlive } from '../agent-programs/processes/process-table'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { Refusal } from '../refusal'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import type { TerminalManager } from '../terminal/terminal-manager'
import { EmptyPrompts } from './empty-prompts'
import type { Connections } from './keyboard'
import { LentFocus } from './lent-focus'
import { whyUnreadable } from './unreadable-agent'

/** Who reads what is typed into a terminal now, and what stands there already. */
export interface InFront {
  /** Also an agent inside tmux, ssh or a container. */
  agent: AgentKind | null
  /**
   * The cursor stands in the agent's own input box, which then takes what is typed. Null where the cursor doesn't tell, and
   * without an agent.
   */
  hasCursorInBox: boolean | null
  /** As `AgentProgram.isFormer`. */
  isFormer: boolean
  /** What to tell of an agent whose input box can't be found. */
  unreadable: string | null
  /** A shell that reads commands, or is about to. */
  isShell: boolean
  /** The shell has shown its prompt. */
  isAtPrompt: boolean
  /** An agent is in front, but takes no texts: it is starting or ending. */
  isAgentUnready: boolean
  /** It takes keys only. */
  isPager: boolean
  /** A shell that takes them for keys. */
  losesTabs: boolean
  /** What is asked before the session's agent has come, as by a start file. */
  asksBefore: string | null
  /** An agent worked here, and something else is in front now. */
  hasAgentEnded: boolean
  /** Tells two runs of a program apart; null when that can't be told. */
  program: string | null
  /** The process in front on this machine. */
  pid: number | null
  /** A text stands there that wasn't sent, or may stand there. */
  holdsText: boolean
}

/** What was typed into a terminal since the last Enter, as far as the keys tell. */
export type PendingInputReader = (terminalId: string) => { text: string; uncertain: boolean }

interface InFrontDependencies {
  terminals: Pick<TerminalManager, 'events' | 'frontProgram' | 'deliverOutput' | 'writeInput'>
  mirror: Pick<
    TerminalMirror,
    | 'flush'
    | 'screen'
    | 'inputBox'
    | 'hasCursorInBox'
    | 'isCursorTelling'
    | 'showsAwaitingInput'
    | 'inputLine'
    | 'textUpToCursor'
    | 'hasContinuationPrompt'
    | 'bracketedPaste'
    | 'drawnAgent'
    | 'lastOutputAt'
    | 'takesPastesSince'
    | 'boxFoundAt'
    | 'reportsFocus'
    | 'title'
  >
  pendingInput: PendingInputReader
  /** The agent that a session's record names. */
  recordedAgent(terminalId: string): AgentKind | null
  runElsewhere?: Connections['runElsewhere']
}

/** So long a program may take to draw what was typed, as a rule and at most. */
const DRAWN_MS = 300
const DRAWN_LATE_MS = 2000
const LOOK_MS = 100
/** While a program draws, its cursor is elsewhere for a moment. */
const CURSOR_AWAY_MS = 500
const CURSOR_LOOK_MS = 30
/** So long after a key, what it has started or opened is there as a rule. */
const SETTLED_MS = 3000
/** With a program that runs for weeks, each look comes later than the last one. */
const LONGEST_LOOK_MS = 3_600_000
/** By then, an agent has drawn its input box. One that still draws something else may take longer; some do so at rest, too. */
const BOX_DRAWN_MS = 10_000
const BOX_DRAWN_LATE_MS = 60_000
/** After the computer has slept, timers run before what was printed meanwhile is read. */
const TURNS_TO_READ = 3

/** Says who is in front in a terminal. Everybody who types asks right before. */
export class InFrontReader {
  private readonly prompts: EmptyPrompts
  private readonly focus: LentFocus
  private readonly typedAt = new Map<string, number>()
  /** The program in front while an agent was last seen there: its own, or one that it ran in. */
  private readonly agentSeenIn = new Map<string, string>()
  /** The next looks at who is in front, for when nobody asks as long as it is there. */
  private readonly looks = new Map<string, NodeJS.Timeout>()

  constructor(private readonly deps: InFrontDependencies) {
    const { terminals, mirror, pendingInput } = deps
    this.prompts = new EmptyPrompts(mirror, pendingInput)
    this.focus = new LentFocus(terminals, mirror)
    terminals.events.on('typed', (id, data) => {
      this.prompts.noteKey(id, data)
      this.typedAt.set(id, Date.now())
      this.lookLater(id)
    })
    terminals.events.on('exited', id => {
      clearTimeout(this.looks.get(id))
      this.looks.delete(id)
      this.prompts.forget(id)
      this.typedAt.delete(id)
      this.agentSeenIn.delete(id)
    })
  }

  readonly read = async (terminalId: string): Promise<InFront> => {
    const { mirror, pendingInput } = this.deps
    let lookedAt = 0
    let lentAt = 0
    const sinceTyped = () => Math.abs(Date.now() - (this.typedAt.get(terminalId) ?? 0))
    if (sinceTyped() < DRAWN_MS) await sleep(DRAWN_MS - sinceTyped())
    for (;;) {
      const { front, mayHideAgent } = await this.look(terminalId)
      // On a busy machine, the first look alone may take longer than a program draws.
      lookedAt ||= performance.now()
      if (this.lendFocus(terminalId, front)) lentAt = performance.now()
      // A busy program may not have drawn yet what the keys tell.
      const lacksText = !front.holdsText && pendingInput(terminalId).text !== ''
      // Nor that the shell has taken a command.
      const isStale = lacksText || (front.isShell && this.prompts.isLeft(terminalId))
      const isTextDue = isStale && sinceTyped() < DRAWN_LATE_MS
      // What draws its screen anew has erased the agent first, and the processes can't always be read.
      const isSettled =
        front.program !== null && Date.now() - mirror.lastOutputAt(terminalId) >= DRAWN_LATE_MS
      const isAgentDue = mayHideAgent && !isSettled && performance.now() - lookedAt < DRAWN_LATE_MS
      const sinceLent = performance.now() - Math.max(lookedAt, lentAt)
      const isCursorDue = front.hasCursorInBox === false && sinceLent < CURSOR_AWAY_MS
      if (!isTextDue && !isAgentDue && !isCursorDue) return front
      await sleep(LOOK_MS)
    }
  }

  /**
   * For whoever has begun to type: whether the same program is still there, and something has taken the place of its input
   * box. No wait may follow before the next key.
   */
  readonly readAgain = async (terminalId: string, begun: InFront): Promise<'same' | 'covered' | 'gone'> => {
    let lookedAt = 0
    for (;;) {
      const { front } = await this.look(terminalId, begun)
      lookedAt ||= performance.now()
      this.lendFocus(terminalId, front)
      const isSame = front.agent === begun.agent && front.program === begun.program
      if (isSame && front.hasCursorInBox !== false) return 'same'
      // Where no process tells, an agent is gone while it draws its screen anew.
      const patienceMs = front.agent || !begun.agent ? CURSOR_AWAY_MS : DRAWN_LATE_MS
      const isSettled = performance.now() - lookedAt >= patienceMs
      if (front.isShell || isSettled) return isSame ? 'covered' : 'gone'
      await sleep(CURSOR_LOOK_MS)
    }
  }

  /** Answers whether its cursor may be about to appear. */
  private lendFocus(terminalId: string, { pid, hasCursorInBox, isFormer }: InFront): boolean {
    const isWanted = hasCursorInBox === false || this.focus.isLent(terminalId)
    return isFormer && pid !== null && isWanted && this.focus.lend(terminalId, pid)
  }

  private lookLater(terminalId: string, afterMs = SETTLED_MS): void {
    clearTimeout(this.looks.get(terminalId))
    const timer = setTimeout(async () => {
      const { front } = await this.look(terminalId)
      // Its agent may be yet to come.
      const isOpen = !front.agent && !front.isShell && this.looks.get(terminalId) === timer
      if (isOpen) this.lookLater(terminalId, Math.min(2 * afterMs, LONGEST_LOOK_MS))
    }, afterMs).unref()
    this.looks.set(terminalId, timer)
  }

  /** `begun` is who was in front when a text for them was begun. */
  private async look(
    terminalId: string,
    begun: InFront | null = null,
  ): Promise<{ front: InFront; mayHideAgent: boolean }> {
    const { terminals, mirror, recordedAgent } = this.deps
    const front = stillBegun(await terminals.frontProgram(terminalId), begun)
    // The latest screen counts: something else may just be taking the place of an input box.
    for (let turn = 0; turn < TURNS_TO_READ; turn++) await nextTurn()
    terminals.deliverOutput(terminalId)
    await mirror.flush(terminalId)
    // Each connection to another machine is a process of its own, and what runs there outlives it.
    const elsewhere = this.deps.runElsewhere?.(terminalId)
    const run = elsewhere ?? (front && String(front.pid))
    const wasSeenHere = run !== null && this.agentSeenIn.get(terminalId) === run
    const agent = this.agentIn(terminalId, front, begun?.agent ?? null, wasSeenHere)
    const isShell = front?.reader === 'shell'
    const box = agent && mirror.inputBox(terminalId, agent)
    const holdsText = box
      ? box.typed.trim() !== ''
      : isShell
        ? !this.prompts.isEmpty(terminalId)
        : this.prompts.isTouched(terminalId)
    if (agent && run) this.agentSeenIn.set(terminalId, run)
    const seenIn = this.agentSeenIn.get(terminalId)
    const hadAgent = seenIn !== undefined || recordedAgent(terminalId) !== null
    // In tmux or over ssh, no process tells that a shell has come back. Nor does any while they can't be read.
    const isWithoutAgent = !agent && (run ? seenIn === run : hadAgent)
    // One that has drawn nothing yet has not ended, nor has one that may yet come on another machine.
    const isStarting = isOwnProgram(front) || (Boolean(elsewhere) && seenIn === undefined)
    // An agent that is ending takes no pastes any more, and reads nothing.
    const takesPaste = mirror.bracketedPaste(terminalId) !== false
    const hasCursorInBox = agent && (takesPaste ? mirror.hasCursorInBox(terminalId, agent) : false)
    // What people open takes the cursor out of the box.
    const isBoxDue =
      hasCursorInBox === false &&
      !mirror.isCursorTelling(terminalId) &&
      !mirror.showsAwaitingInput(terminalId)
    const isFormer = isOwnProgram(front) && AGENT_PROGRAMS[front.reader].isFormer?.(front) === true
    const isDrawing =
      mirror.screen(terminalId).length === 0 || Date.now() - mirror.lastOutputAt(terminalId) < DRAWN_LATE_MS
    const startMs = isDrawing ? BOX_DRAWN_LATE_MS : BOX_DRAWN_MS
    const hasStarted = takesPaste && isOwnProgram(front) && Date.now() - front.startedAt >= startMs
    return {
      front: {
        agent,
        hasCursorInBox,
        isFormer,
        unreadable: isBoxDue && hasStarted ? whyUnreadable(terminalId, agent!, front!, mirror) : null,
        isShell,
        isAtPrompt: isShell && this.prompts.isShown(terminalId),
        isAgentUnready: agent ? isBoxDue && !hasStarted : isOwnProgram(front),
        isPager: front?.isPager === true,
        losesTabs: isShell && (front.isFish === true || mirror.bracketedPaste(terminalId) === false),
        asksBefore: !agent && hadAgent && seenIn === undefined ? this.question(terminalId) : null,
        hasAgentEnded: hadAgent && !agent && !isStarting,
        // One tmux may run several agents, one after another.
        program: run && `${run} ${agent}`,
        pid: front?.pid ?? null,
        holdsText,
      },
      mayHideAgent: isWithoutAgent || (!agent && !isShell && hadAgent && seenIn === undefined),
    }
  }

  private question(terminalId: string): string | null {
    const { mirror } = this.deps
    const line = mirror.inputLine(terminalId).before
    return mirror.bracketedPaste(terminalId) !== true && awaitsAnswer(line) ? line.trim() : null
  }

  private agentIn(
    terminalId: string,
    front: FrontProgram | null,
    begun: AgentKind | null,
    wasSeenHere: boolean,
  ): AgentKind | null {
    const { mirror, recordedAgent } = this.deps
    // Agents take pastes. Commands that merely read their input don't, and neither does an agent that only prints an answer.
    const takesPaste = mirror.bracketedPaste(terminalId) !== false
    if (!front || front.reader === 'other') {
      if (!takesPaste) return null
      // An agent that ended without tidying up has left its box to the program that follows. A clock that was set tells nothing.
      const isLeft = front !== null && mirror.takesPastesSince(terminalId) < front.startedAt
      if (isLeft && !wasSeenHere) return null
      // A long text may hide what tells whose box it is.
      if (begun && mirror.hasCursorInBox(terminalId, begun)) return begun
      return mirror.drawnAgent(terminalId, recordedAgent(terminalId))
    }
    if (front.reader === 'shell') return null
    return takesPaste || mirror.inputBox(terminalId, front.reader) ? front.reader : null
  }
}

const isOwnProgram = (front: FrontProgram | null): front is FrontProgram & { reader: AgentKind } =>
  front !== null && front.reader !== 'shell' && front.reader !== 'other'

/** An agent may start another one for a moment, and is there all the same. */
function stillBegun(front: FrontProgram | null, begun: InFront | null): FrontProgram | null {
  if (!front || !isOwnProgram(front) || !begun?.agent || !begun.pid || !isAlive(begun.pid)) return front
  return { ...front, reader: begun.agent, pid: begun.pid }
}

interface Writing {
  text: string
  /** Makes sense to an agent only. */
  forAgent?: boolean | undefined
  /** What stands there was typed by the same client, which goes on with it. */
  continues?: boolean | undefined
  /** The words on the screen ask something, which a text would answer. Where the cursor tells, they don't count. */
  asks: boolean
  /** A program that is no agent asks for a yes or a no. */
  asksYesOrNo: boolean
  /** What has taken the place of the agent's input box, if that has a title. */
  opened?: string | null
}

/** "nein" */
const LONGEST_ANSWER = 4

export const AGENT_UNREADY =
  'The agent there is only starting, or about to end. Wait until it shows its input box.'

/** Why a text may not be typed there now; null when it may. */
export function whyNotType(front: InFront, writing: Writing): Refusal | null {
  const {
    agent,
    hasCursorInBox,
    unreadable,
    isShell,
    isAgentUnready,
    isPager,
    asksBefore,
    hasAgentEnded,
    holdsText,
  } = front
  if (writing.forAgent && !agent) {
    const message = 'No agent is in front there, so something else would read the text.'
    return new Refusal('no_agent', message, { isShell })
  }
  if (isPager && writing.text !== '') {
    const message =
      'A pager is open there, which takes each letter for a command. Close it with keys ["q"] first, or pass force: true to type text anyway.'
    return new Refusal('awaiting_input', message)
  }
  if (writing.asksYesOrNo && writing.text.trim().length > LONGEST_ANSWER) {
    const message =
      'A program there asks for a yes or a no, which the text would answer. Read the screen and answer with keys, such as ["n", "enter"], or pass force: true to type text anyway.'
    return new Refusal('awaiting_input', message)
  }
  if (isAgentUnready) return new Refusal('awaiting_input', AGENT_UNREADY)
  if (asksBefore) {
    const message = `The agent there has not started yet, since something asks first: “${asksBefore}”. Answer with keys, such as ["enter"], or pass force: true to type an answer.`
    return new Refusal('awaiting_input', message)
  }
  if (hasAgentEnded) {
    const message =
      'The agent in this session has ended, so its shell would run the text as a command, or another program would take it. If that is meant, pass force: true; to start an agent again, too.'
    return new Refusal('agent_ended', message)
  }
  if (unreadable) return new Refusal('unreadable', unreadable)
  if ((hasCursorInBox === null ? writing.asks : !hasCursorInBox) && !isShell) {
    const what = writing.opened ? `“${writing.opened}”` : 'a question or menu'
    const message =
      writing.opened || writing.asks
        ? `The screen shows ${what}, where Enter would pick the highlighted option. Read the screen and answer with keys, or pass force: true to type text anyway.`
        : 'Something other than the agent’s input box has the keyboard there, such as an editor. Read the screen and close it with keys, or pass force: true to type text anyway.'
    return new Refusal('awaiting_input', message)
  }
  if (!holdsText || writing.continues) return null
  const message =
    'A text stands there already, and both would go out as one. If it is yours, send it with keys ["enter"] or clear it with ["ctrl-u"]. Otherwise somebody else is typing: wait until it is gone, or pass force: true to add yours.'
  return new Refusal('input_busy', message)
}
