import { namedSession, opencodeArguments } from '../../agent-programs/opencode/command'
import type { OpenFiles } from '../../agent-programs/processes/open-files'
import { realPath } from '../../disk/paths'
import { hasSession, sessionsIn, sessionsTitled } from '../../transcript/opencode/store'
import { opencodeTitleStart } from '../../transcript/opencode/titles'
import type { ProcessRow } from './session-sync'

/** A session may have been written this long before the process table says that its process started. */
const START_SLACK_MS = 2_000

interface RunningOpencode extends OpenFiles {
  row: ProcessRow
  /** The whole process table. */
  rows: readonly ProcessRow[]
  /** The title of its terminal. */
  title: string
  defaultStore: string | null
  openFiles(pid: number): Promise<OpenFiles>
}

/** The session that an OpenCode shows, when it can be told for certain. */
export async function openSession(opencode: RunningOpencode): Promise<string | null> {
  const { row, title, cwd, files } = opencode
  const words = opencodeArguments(row.argv) ?? []
  const store = storeAmong(files) ?? (await storeElsewhere(words, opencode))
  if (store === null) return null

  // A person can go on with another session: the title tells, while the arguments still name the first one.
  if (opencodeTitleStart(title) !== null) return cwd && titledSession(store, title, cwd, row.startedAt)
  const named = namedSession(words)
  return named !== null && hasSession(store, named) ? named : null
}

function storeAmong(files: readonly string[]): string | null {
  const databases = files.filter(file => file.endsWith('.db'))
  return databases.find(file => file.includes('/opencode/')) ?? databases[0] ?? null
}

/** The store of an OpenCode that has none open itself: a server of its own keeps it, or one shared by all. */
async function storeElsewhere(
  words: readonly string[],
  { row, rows, defaultStore, openFiles }: RunningOpencode,
): Promise<string | null> {
  if (words.includes('--standalone')) {
    const server = rows.find(({ ppid, argv }) => ppid === row.pid && isPrivateServer(argv))
    return server ? storeAmong((await openFiles(server.pid)).files) : null
  }
  const usesOtherServer = words.some(word => word === '--server' || word.startsWith('--server='))
  return usesOtherServer ? null : defaultStore
}

function isPrivateServer(argv: string): boolean {
  const words = opencodeArguments(argv)
  return words?.[0] === 'serve' && words.includes('--stdio')
}

/** Several sessions of a folder can have the same title: then only one that changed since the start will do. */
async function titledSession(
  store: string,
  title: string,
  cwd: string,
  startedAt: number,
): Promise<string | null> {
  const sessions = sessionsIn(store, [cwd, await realPath(cwd)], sessionsTitled(store, title))
  const fitting =
    sessions.length === 1 ? sessions : sessions.filter(({ updated }) => updated >= startedAt - START_SLACK_MS)
  return fitting.length === 1 ? fitting[0]!.id : null
}
