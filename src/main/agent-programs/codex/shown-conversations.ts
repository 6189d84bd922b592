import { statSync } from '../../disk/answering'
import type { OpenConversations, RunningAgent } from '../agent-program'
import { splitWords } from '../processes/process-table'
import { collapseSpaces } from '../screen/text'
import { isMessageShown, possibleConversations } from '../shown-conversation'
import { parseCodexResumePosition, resumableCodexCommand } from './arguments'
import { conversationsIn } from './open-conversation'
import { dayFolders } from './rollouts'
import { emptyConversations, type RunningConversation, RunningConversations } from './running-conversations'
import { type CodexTitle, readTitle } from './title'

/** A Codex that is started to fork a conversation has done so by then. */
const FORK_MS = 10_000
/** So long the title may still name the former conversation after a new one was begun. */
const TITLE_MS = 3_000

/** What the Codexes' terminals show. */
interface CodexTerminals {
  title(terminalId: string): string | undefined
  message(terminalId: string): string | null
}

/**
 * A Codex that works by itself has the files of its conversation open once it has written to it, and those of the ones that it
 * showed before. Where all share a server, that has them. Then a terminal tells by its title and the last message on its screen.
 */
export class ShownCodexConversations implements OpenConversations {
  readonly startCommand = resumableCodexCommand
  private readonly served = new RunningConversations()
  /** By process, what each Codex showed when that could last be told. */
  private shown = new Map<number, string>()
  /** By process, when its title last named a conversation. */
  private namedAt = new Map<number, number>()

  constructor(
    private readonly codexHome: () => string,
    private readonly terminals: CodexTerminals,
  ) {}

  mark(now: number, terminalIds: readonly string[]): string {
    const home = this.codexHome()
    const screens = terminalIds.map(id => {
      const { name } = readTitle(this.terminals.title(id))
      return name === null ? '' : `${id} ${name} ${this.terminals.message(id)}`
    })
    return [...dayFolders(home, now).map(writeTime), this.served.mark(home), ...screens].join('\n')
  }

  async of(running: readonly RunningAgent[]): Promise<(string | null)[]> {
    const held = await Promise.all(running.map(({ files }) => conversationsIn(files)))
    const served = await this.served.read(this.codexHome())
    const before = this.shown
    const namedBefore = this.namedAt
    this.shown = new Map()
    this.namedAt = new Map()
    for (const { pid, argv, terminalId } of running) {
      const id = before.get(pid) ?? parseCodexResumePosition(splitWords(argv))?.id
      if (id !== undefined) this.shown.set(pid, id)
      const { name } = readTitle(this.terminals.title(terminalId))
      const namedAt = name === null ? namedBefore.get(pid) : Date.now()
      if (namedAt !== undefined) this.namedAt.set(pid, namedAt)
    }
    const isHeld = ({ id }: RunningConversation) => held.some(ids => ids.has(id))
    return running.map((agent, index) => {
      const ids = held[index]!
      const possible = served.filter(one => (ids.size > 0 ? ids.has(one.id) : !isHeld(one)))
      const found = ids.size === 1 ? [...ids][0] : this.find(agent, running, possible)
      const shown = found ?? this.begunAnew(agent)
      if (shown !== undefined) this.shown.set(agent.pid, shown)
      return this.shown.get(agent.pid) ?? null
    })
  }

  /** A new conversation has no name yet, and is written down only with its first message: until then it has nothing but a lock. */
  private begunAnew({ pid, terminalId }: RunningAgent): string | undefined {
    const namedAt = this.namedAt.get(pid)
    if (namedAt === undefined || readTitle(this.terminals.title(terminalId)).name !== null) return undefined
    const shown = new Set(this.shown.values())
    const begun = [namedAt, namedAt - TITLE_MS]
      .map(since => emptyConversations(this.codexHome(), since).filter(id => !shown.has(id)))
      .find(ids => ids.length > 0)
    if (begun?.length !== 1) return undefined
    this.namedAt.delete(pid)
    return begun[0]
  }

  private find(
    { terminalId, pid, cwd, startedAt }: RunningAgent,
    running: readonly RunningAgent[],
    served: readonly RunningConversation[],
  ): string | undefined {
    const others = running.filter(other => other.pid !== pid)
    const isShownElsewhere = (conversation: RunningConversation) =>
      others.some(other => {
        const { name } = readTitle(this.terminals.title(other.terminalId))
        return this.shown.get(other.pid) === conversation.id && isCalled(conversation, name)
      })
    const terminal = {
      ...readTitle(this.terminals.title(terminalId)),
      message: this.terminals.message(terminalId),
      cwd,
      last: this.shown.get(pid),
      startedAt,
    }
    // Without a message of its own, one shows those of the conversation that it came from.
    const isFork = ({ messages, startedAt: begunAt }: RunningConversation) =>
      messages.length === 0 && begunAt >= startedAt && begunAt < startedAt + FORK_MS
    return conversationOn(terminal, served, isShownElsewhere, isFork)?.id
  }
}

interface ShownTerminal extends CodexTitle {
  message: string | null
  cwd: string | null
  /** The conversation that stood there before. */
  last: string | undefined
  startedAt: number
}

/** The conversation that a terminal shows, if there is only one that it can be. */
function conversationOn(
  { name, place, message, cwd, last, startedAt }: ShownTerminal,
  served: readonly RunningConversation[],
  isShownElsewhere: (conversation: RunningConversation) => boolean,
  isFork: (conversation: RunningConversation) => boolean,
): RunningConversation | undefined {
  const fitting = served.filter(
    conversation =>
      isCalled(conversation, name) &&
      (conversation.folder === cwd || conversation.folder.split('/').includes(place)) &&
      !isShownElsewhere(conversation),
  )
  const possible = possibleConversations({
    known: served,
    fitting,
    otherwise: served,
    isNamed: name !== null,
    isShown: text => message !== null && isMessageShown(message, text),
    last: last ?? null,
    startedAt,
  })
  const forks = last === undefined && possible.length === 0 ? fitting.filter(isFork) : []
  const left = [...possible, ...forks]
  const near = left.filter(({ folder }) => folder === cwd)
  const [found, ...others] = near.length > 0 ? near : left
  return others.length === 0 ? found : undefined
}

/** A title shows the beginning of a long name. */
function isCalled({ name }: RunningConversation, shown: string | null): boolean {
  if (shown === null) return true
  const whole = collapseSpaces(name)
  return whole === shown || (shown.endsWith('...') && whole.startsWith(shown.slice(0, -3).trimEnd()))
}

function writeTime(folder: string): number {
  return statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0
}
