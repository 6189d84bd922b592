import type { OpenConversations, RunningAgent } from '../../agent-programs/agent-program'
import {
  namedSession,
  opencodeArguments,
  resumableOpencodeCommand,
} from '../../agent-programs/opencode/command'
import { readOpenFiles } from '../../agent-programs/processes/open-files'
import type { ProcessRow } from '../../agent-programs/processes/process-table'
import {
  isMessageShown,
  type KnownConversation,
  possibleConversations,
  START_SLACK_MS,
} from '../../agent-programs/shown-conversation'
import { statSync } from '../../disk/answering'
import { realPath } from '../../disk/paths'
import { gently } from '../../disk/steps'
import type { OpencodePrompt } from '../../transcript/opencode/session-read'
import type { FoundSession } from '../../transcript/opencode/sessions'
import { hasSession, latestPrompts, sessionsIn, sessionsTitled } from '../../transcript/opencode/store'
import { opencodeTitleStart } from '../../transcript/opencode/titles'

export const HOME_SCREEN_TITLE = 'OpenCode'

/** What the OpenCodes' terminals show. */
interface OpencodeTerminals {
  title(terminalId: string): string | undefined
  /** The texts in the panels on a terminal's screen, the lowest one last. */
  messages(terminalId: string): readonly string[]
}

/** An OpenCode, the title of its terminal, and the session that it showed when that could last be told. */
interface ShownOpencode extends RunningAgent {
  title: string
  last: string | null
}

/** Finds the sessions of OpenCodes by what each shows and the store that it has open. */
export class ShownOpencodeConversations implements OpenConversations {
  readonly startCommand = resumableOpencodeCommand
  /** By process, the session that each showed when that could last be told, and its terminal's title then. */
  private shown = new Map<number, { id: string; title: string }>()
  /** A folder can have hundreds of sessions with one title, and few of them change. */
  private readonly knownPrompts = new Map<string, { updated: number; prompts: readonly OpencodePrompt[] }>()

  constructor(
    /** The store that an OpenCode uses unless it is told otherwise; null without one. */
    private readonly defaultStore: () => string | null,
    private readonly terminals: OpencodeTerminals,
    private readonly openFiles = readOpenFiles,
  ) {}

  mark(_now: number, terminalIds: readonly string[]): string | null {
    const titles = terminalIds.map(id => this.titleOf(id))
    const store = storeMark(this.defaultStore())
    if (store === '' && !titles.some(isOpencodeTitle)) return null
    return [store, ...titles.map((title, index) => `${terminalIds[index]}=${title}`)].join('\n')
  }

  async of(running: readonly RunningAgent[], processes: readonly ProcessRow[]): Promise<(string | null)[]> {
    const opencodes = running.map(agent => ({
      ...agent,
      title: this.titleOf(agent.terminalId),
      last: this.shown.get(agent.pid)?.id ?? null,
    }))
    this.shown = new Map([...this.shown].filter(([pid]) => running.some(agent => agent.pid === pid)))
    const found: (string | null)[] = []
    for (const opencode of opencodes) {
      const others = opencodes.filter(other => other !== opencode)
      const id = await this.find(opencode, others, processes)
      const isFree = id !== null && !found.includes(id)
      if (isFree) this.shown.set(opencode.pid, { id, title: opencode.title })
      found.push(isFree ? id : null)
    }
    return found
  }

  /** The session that an OpenCode shows, when it can be told for certain. */
  private async find(
    opencode: ShownOpencode,
    others: readonly ShownOpencode[],
    processes: readonly ProcessRow[],
  ): Promise<string | null> {
    const words = opencodeArguments(opencode.argv) ?? []
    const store = storeAmong(opencode.files) ?? (await this.storeElsewhere(words, opencode.pid, processes))
    if (store === null) return null

    // A person can go on with another session: the terminal tells, while the arguments still name the first one.
    const named = namedSession(words)
    const started = named !== null && hasSession(store, named) ? named : null
    const last = opencode.last ?? started
    const shown = await this.shownIn(store, { ...opencode, last }, others)
    const titles = [opencode.title, this.shown.get(opencode.pid)?.title ?? '']
    const isStillFirst = titles.every(title => opencodeTitleStart(title) === null) && last === started
    return shown ?? (isStillFirst ? started : null)
  }

  /** The store of an OpenCode that has none open itself: a server of its own keeps it, or one shared by all. */
  private async storeElsewhere(
    words: readonly string[],
    pid: number,
    processes: readonly ProcessRow[],
  ): Promise<string | null> {
    if (words.includes('--standalone')) {
      const server = processes.find(({ ppid, argv }) => ppid === pid && isPrivateServer(argv))
      return server ? storeAmong((await this.openFiles(server.pid)).files) : null
    }
    const usesOtherServer = words.some(word => word === '--server' || word.startsWith('--server='))
    return usesOtherServer ? null : this.defaultStore()
  }

  /**
   * The session of the terminal's title. Several of a folder can have the same one: then the last message on the screen tells
   * and, when none of theirs is there, that only one of them changed since the start. Without a connection, sessions get no title.
   */
  private async shownIn(
    store: string,
    { terminalId, title, cwd, startedAt, last }: ShownOpencode,
    others: readonly ShownOpencode[],
  ): Promise<string | null> {
    if (!cwd) return null
    const isNamed = opencodeTitleStart(title) !== null
    const begun = startedAt - START_SLACK_MS
    const sessions = sessionsIn(
      store,
      [cwd, await realPath(cwd)],
      isNamed ? sessionsTitled(store, title) : begun,
    )
    if (isNamed && sessions.length < 2) return sessions[0]?.id ?? null

    const known: (FoundSession & KnownConversation)[] = []
    for await (const session of gently(sessions)) {
      const sent = this.prompts(store, session)
      const lastMessageAt = sent.at(-1)?.sentAt ?? 0
      known.push({ ...session, messages: sent.map(({ text }) => text), lastMessageAt })
    }
    const said = known.flatMap(session => session.messages)
    const message = this.terminals
      .messages(terminalId)
      .findLast(text => said.some(prompt => isMessageShown(text, prompt)))
    const isShownElsewhere = (id: string) =>
      others.some(other => {
        const shown = this.shown.get(other.pid)
        return shown?.id === id && shown.title === other.title
      })
    const [found, ...more] = possibleConversations({
      known,
      fitting: known.filter(({ id }) => !isShownElsewhere(id)),
      otherwise: last === null ? known.filter(({ updated }) => updated >= begun) : [],
      isNamed,
      isShown: text => message !== undefined && isMessageShown(message, text),
      last,
      startedAt,
    })
    return more.length === 0 ? (found?.id ?? null) : null
  }

  private prompts(store: string, { id, updated }: FoundSession): readonly OpencodePrompt[] {
    const known = this.knownPrompts.get(id)
    if (known?.updated === updated) return known.prompts
    const prompts = latestPrompts(store, id)
    this.knownPrompts.set(id, { updated, prompts })
    return prompts
  }

  isNew({ terminalId }: RunningAgent): boolean {
    return this.titleOf(terminalId) === HOME_SCREEN_TITLE
  }

  private titleOf(terminalId: string): string {
    return this.terminals.title(terminalId) ?? ''
  }
}

/** Changes with every write to the store; empty when there is none. */
function storeMark(store: string | null): string {
  const file = store === null ? undefined : statSync(store, { throwIfNoEntry: false })
  if (!file) return ''
  const log = statSync(`${store}-wal`, { throwIfNoEntry: false })
  return [file.ino, file.mtimeMs, log?.size, log?.mtimeMs].join(':')
}

function storeAmong(files: readonly string[]): string | null {
  const databases = files.filter(file => file.endsWith('.db'))
  return databases.find(file => file.includes('/opencode/')) ?? databases[0] ?? null
}

function isPrivateServer(argv: string): boolean {
  const words = opencodeArguments(argv)
  return words?.[0] === 'serve' && words.includes('--stdio')
}

function isOpencodeTitle(title: string): boolean {
  return title === HOME_SCREEN_TITLE || opencodeTitleStart(title) !== null
}
