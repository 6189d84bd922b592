import { type BoardState, statusBoard } from '../../../../shared/organisation/board'
import { sessionIdQuery } from '../../../../shared/organisation/session-links'
import type {
  PhoneSessionRow,
  PhoneSessionState,
  PhoneSessionsResponse,
} from '../../../../shared/phone/sessions'

export type StatusFilter = 'waiting' | 'error' | 'done' | null

interface FolderLine {
  kind: 'folder'
  key: string
  title: string
  /** Null where sessions without a folder begin. */
  folderId: string | null
  /** Missing where nothing folds. */
  fold?: { part: string; isFolded: boolean }
  /** The rows below it, folded or not. */
  count: number
  /** How many of those that are folded away wait for the person. */
  waiting: number
}

export type ListLine =
  | FolderLine
  /** Below the pinned sessions. */
  | { kind: 'divider'; key: string }
  | { kind: 'row'; key: string; session: PhoneSessionRow; depth: number }

/** Stands for the folder of sessions without one. */
const NO_FOLDER_PART = 'none'

/** Reply threads are found by searching only. */
export const listedSessions = ({ sessions }: PhoneSessionsResponse) =>
  sessions.filter(({ thread }) => !thread)

/** What waits for the person out of the lists, and would be looked for there in vain. */
export const waitingUnlisted = ({ sessions }: PhoneSessionsResponse) =>
  sessions.filter(({ thread, state }) => thread && state === 'waiting')

export const threadsOf = ({ sessions }: PhoneSessionsResponse, sessionId: string) =>
  sessions.filter(({ threadOf }) => threadOf === sessionId)

/** Of the listed sessions, and of others that are shown beside them. */
export function countStates(data: PhoneSessionsResponse, others: readonly PhoneSessionRow[] = []) {
  const counts = { waiting: 0, error: 0, done: 0, working: 0 }
  for (const { state } of [...listedSessions(data), ...others]) {
    if (Object.hasOwn(counts, state)) counts[state as keyof typeof counts]++
  }
  return counts
}

const passes = ({ state }: PhoneSessionRow, filter: StatusFilter) => filter === null || state === filter

const rowLine = (session: PhoneSessionRow, depth = 0): ListLine => ({
  kind: 'row',
  key: session.id,
  session,
  depth,
})

/** The sessions by their folders. */
export function listLines(
  data: PhoneSessionsResponse,
  folded: ReadonlySet<string> = new Set(),
  filter: StatusFilter = null,
): ListLine[] {
  const names = new Map(data.sessionFolders.map(({ id, name }) => [id, name]))
  const lines: ListLine[] = []
  let part: string | null = null
  let heading: FolderLine | null = null
  let isAfterPinned = false
  for (const session of listedSessions(data)) {
    if (!passes(session, filter)) continue
    const folderId = names.has(session.sessionFolderId ?? '') ? session.sessionFolderId! : null
    const ownPart = folderId ?? NO_FOLDER_PART
    if (ownPart !== part) {
      part = ownPart
      isAfterPinned = false
      if (names.size > 0) {
        heading = {
          kind: 'folder',
          key: `folder-${part}`,
          title: folderId ? names.get(folderId)! : 'No folder',
          folderId,
          fold: { part, isFolded: folded.has(part) },
          count: 0,
          waiting: 0,
        }
        lines.push(heading)
      }
    }
    if (heading) heading.count++
    if (heading?.fold?.isFolded) {
      if (session.state === 'waiting') heading.waiting++
      continue
    }
    if (session.pinned) isAfterPinned = true
    else if (isAfterPinned) {
      isAfterPinned = false
      lines.push({ kind: 'divider', key: `divider-${part}` })
    }
    lines.push(rowLine(session))
  }
  return lines
}

/** Each session under the one that opened it; null when the person wants to see no tree. */
export function treeLines(data: PhoneSessionsResponse, filter: StatusFilter = null): ListLine[] | null {
  if (!data.tree) return null
  const byId = new Map(listedSessions(data).map(session => [session.id, session]))
  const find = (id: string) => {
    const session = byId.get(id)
    return session && passes(session, filter) ? session : null
  }
  const lines: ListLine[] = []
  const above: { depth: number; isShown: boolean }[] = []
  for (const { id, depth } of data.tree.rows) {
    while (above.length > 0 && above.at(-1)!.depth >= depth) above.pop()
    const session = find(id)
    // Without its parent, a row that is left stands under the next one above.
    if (session)
      lines.push(rowLine(session, filter === null ? depth : above.filter(({ isShown }) => isShown).length))
    above.push({ depth, isShown: session !== null })
  }
  const unlinked = data.tree.unlinked.flatMap(id => find(id) ?? [])
  if (unlinked.length > 0 && lines.length > 0) {
    lines.push({
      kind: 'folder',
      key: 'tree-unlinked',
      title: 'Not in a tree',
      folderId: null,
      count: unlinked.length,
      waiting: 0,
    })
  }
  return [...lines, ...unlinked.map(session => rowLine(session))]
}

/** What a search finds; null while there is nothing to look for. */
export function searchLines(data: PhoneSessionsResponse, query: string): ListLine[] | null {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (words.length === 0) return null
  const idStart = sessionIdQuery(query)
  const folders = new Map(data.sessionFolders.map(({ id, name }) => [id, name]))
  const isFound = ({ id, name, workspaceName, sessionFolderId = '' }: PhoneSessionRow) => {
    const text = [name, workspaceName, folders.get(sessionFolderId) ?? ''].join('\n').toLowerCase()
    return (
      words.every(word => text.includes(word)) || (idStart !== null && id.toLowerCase().startsWith(idStart))
    )
  }
  return data.sessions.filter(isFound).map(session => rowLine(session))
}

const boardStateOf = (state: PhoneSessionState): BoardState =>
  state === 'stopped' || state === 'exited' ? 'idle' : state

export function phoneBoardGroups(data: PhoneSessionsResponse) {
  const byId = new Map(listedSessions(data).map(session => [session.id, session]))
  const columns = statusBoard([...byId.keys()], id => boardStateOf(byId.get(id)!.state))
  return columns.map(({ key, title, ids }) => ({ key, title, sessions: ids.map(id => byId.get(id)!) }))
}
