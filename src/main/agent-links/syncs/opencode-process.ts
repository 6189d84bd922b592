import { namedSession, opencodeArguments } from '../../agent-programs/opencode/command'
import type { OpenFiles } from '../../agent-programs/processes/open-files'
import {
  isMessageShown,
  type KnownConversation,
  possibleConversations,
} from '../../agent-programs/shown-conversation'
import { realPath } from '../../disk/paths'
import { gently } from '../../disk/steps'
import type { OpencodePrompt } from '../../transcript/opencode/session-read'
import type { FoundSession } from '../../transcript/opencode/sessions'
import { hasSession, sessionsIn, sessionsTitled } from '../../transcript/opencode/store'
import { opencodeTitleStart } from '../../transcript/opencode/titles'
import type { ProcessRow } from './session-sync'

/** A session may have been written this long before the process table says that its process started. */
const START_SLACK_MS = 2_000

export interface RunningOpencode extends OpenFiles {
  row: ProcessRow
  terminalId: string
  /** The title of its terminal. */
  title: string
  /** The session that it showed when that could last be told; null when it never could. */
  last: string | null
}

/** What tells of a running OpenCode besides its process. */
export interface OpencodeSurroundings {
  /** The whole process table. */
  rows: readonly ProcessRow[]
  defaultStore: string | null
  openFiles(pid: number): Promise<OpenFiles>
  /** The texts in the panels on a terminal's screen, the lowest one last. */
  messages(terminalId: string): readonly string[]
  prompts(store: string, session: FoundSession): readonly OpencodePrompt[]
  /** Another OpenCode shows this session. */
  isShownElsewhere(id: string): boolean
}

/** The session that an OpenCode shows, when it can be told for certain. */
export async function openSession(
  opencode: RunningOpencode,
  surroundings: OpencodeSurroundings,
): Promise<string | null> {
  const words = opencodeArguments(opencode.row.argv) ?? []
  const store = storeAmong(opencode.files) ?? (await storeElsewhere(words, opencode.row, surroundings))
  if (store === null) return null

  // A person can go on with another session: the terminal tells, while the arguments still name the first one.
  const named = namedSession(words)
  const started = named !== null && hasSession(store, named) ? named : null
  const last = opencode.last ?? started
  const shown = await shownSession(store, { ...opencode, last }, surroundings)
  const isStillFirst = opencodeTitleStart(opencode.title) === null && last === started
  return shown ?? (isStillFirst ? started : null)
}

function storeAmong(files: readonly string[]): string | null {
  const databases = files.filter(file => file.endsWith('.db'))
  return databases.find(file => file.includes('/opencode/')) ?? databases[0] ?? null
}

/** The store of an OpenCode that has none open itself: a server of its own keeps it, or one shared by all. */
async function storeElsewhere(
  words: readonly string[],
  { pid }: ProcessRow,
  { rows, defaultStore, openFiles }: OpencodeSurroundings,
): Promise<string | null> {
  if (words.includes('--standalone')) {
    const server = rows.find(({ ppid, argv }) => ppid === pid && isPrivateServer(argv))
    return server ? storeAmong((await openFiles(server.pid)).files) : null
  }
  const usesOtherServer = words.some(word => word === '--server' || word.startsWith('--server='))
  return usesOtherServer ? null : defaultStore
}

function isPrivateServer(argv: string): boolean {
  const words = opencodeArguments(argv)
  return words?.[0] === 'serve' && words.includes('--stdio')
}

/**
 * The session of the terminal's title. Several of a folder can have the same one: then the last message on the screen tells and,
 * when none of theirs is there, that only one of them changed since the start. Without a connection, sessions get no title.
 */
async function shownSession(
  store: string,
  { terminalId, title, cwd, row, last }: RunningOpencode,
  { messages, prompts, isShownElsewhere }: OpencodeSurroundings,
): Promise<string | null> {
  if (!cwd) return null
  const isNamed = opencodeTitleStart(title) !== null
  const begun = row.startedAt - START_SLACK_MS
  const sessions = sessionsIn(
    store,
    [cwd, await realPath(cwd)],
    isNamed ? sessionsTitled(store, title) : begun,
  )
  if (isNamed && sessions.length < 2) return sessions[0]?.id ?? null

  const known: (FoundSession & KnownConversation)[] = []
  for await (const session of gently(sessions)) {
    const sent = prompts(store, session)
    const lastMessageAt = sent.at(-1)?.sentAt ?? 0
    known.push({ ...session, messages: sent.map(({ text }) => text), lastMessageAt })
  }
  const said = known.flatMap(session => session.messages)
  const message = messages(terminalId).findLast(text => said.some(prompt => isMessageShown(text, prompt)))
  const [found, ...others] = possibleConversations({
    known,
    fitting: known.filter(({ id }) => !isShownElsewhere(id)),
    otherwise: last === null ? known.filter(({ updated }) => updated >= begun) : [],
    isNamed,
    isShown: text => message !== undefined && isMessageShown(message, text),
    last,
  })
  return others.length === 0 ? (found?.id ?? null) : null
}
