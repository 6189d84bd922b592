/*
 * Answers questions about many sessions, workspaces or templates at once, without changing records
 * or marks. The session and workspace lists filter the records first and describe only what is
 * left, with folders read once for the whole list. Peeking goes another way: it takes ids, brings
 * each terminal's mirror up to date and reads a few live values, leaving out the costlier
 * description.
 */
import { matchesSessionLabels } from '../../../shared/records/labels'
import type { SessionRole } from '../../../shared/records/workspaces'
import type { SessionPeek } from '../../../shared/session-peek'
import { gently } from '../../disk/steps'
import type { SessionFolders } from '../../organisation/session-folders'
import type { SessionRecords } from '../../records/session-records'
import { getFolders } from '../../records/sidebar-folders'
import { type RecordStore, storedSessionIds } from '../../records/store'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { Descriptions, SessionDescription, WorkspaceDescription } from './descriptions'
import type { SessionStates } from './session-states'

interface SessionFilter {
  /** Only sessions in which others than the person work, unless this is "all". */
  scope?: 'ai' | 'all' | undefined
  /**
   * Null and left out mean the same: the filter by role gets null for both.
   */
  role?: SessionRole | null | undefined
  tag?: string | undefined
  /** Found in the name, the workspace's name or the folder. */
  query?: string | undefined
}

interface ListingsDependencies {
  store: RecordStore
  records: SessionRecords
  descriptions: Descriptions
  states: SessionStates
  sessionFolders: Pick<SessionFolders, 'list'>
  mirror: Pick<TerminalMirror, 'flush' | 'summary' | 'lastOutputAt'>
}

/** Of the memo, lists have the first line only. */
type SessionRow = Omit<SessionDescription, 'memoPages'>

/** Lists what there is. Looking marks nothing. */
export class Listings {
  constructor(private readonly deps: ListingsDependencies) {}

  readonly listSessions = ({ scope, role = null, tag, query }: SessionFilter = {}): SessionRow[] => {
    const { records, descriptions, sessionFolders } = this.deps
    const wanted = wordsOf(query)
    // Read once here and handed to each description; otherwise every row would read the folders
    // again.
    const folders = sessionFolders.list()
    // The filters run before the descriptions are made, because each description also looks at
    // live terminal state.
    return records
      .workspaces()
      .flatMap(workspace => workspace.sessions.map(session => ({ workspace, session })))
      .filter(({ session }) => scope === 'all' || session.aiControl)
      .filter(({ session }) => matchesSessionLabels(session, { role, tag: tag?.trim() || null }))
      .filter(({ workspace, session }) => holds(wanted, [session.name, workspace.name, session.cwd]))
      .map(entry => {
        const { memoPages: _, ...row } = descriptions.session(entry, folders)
        // Trimmed before the split, so blank lines at the top don't leave the row empty: "\n
        // Plan\nDetails" becomes "Plan". A split with limit 1 gives one piece even for an empty
        // memo.
        return { ...row, memo: row.memo.trim().split('\n', 1)[0]! }
      })
  }

  readonly listWorkspaces = (query?: string): WorkspaceDescription[] => {
    const { store, records, descriptions } = this.deps
    const wanted = wordsOf(query)
    // These are the sidebar's folders, in which workspaces lie, not the session folders that
    // `listSessions` uses.
    const folders = getFolders(store)
    return records
      .workspaces()
      .filter(({ name, path }) => holds(wanted, [name, path]))
      .map(workspace => descriptions.workspace(workspace, folders))
  }

  /**
   * Copies just these four fields, whatever else a stored template holds. Before any template has
   * been stored, the list is empty.
   */
  readonly listTemplates = (): { id: string; name: string; command: string; description: string }[] =>
    (this.deps.store.get('customTemplates') ?? []).map(({ id, name, command, description = '' }) => ({
      id,
      name,
      command,
      description,
    }))

  /** One session at a turn of the event loop: pages ask for hundreds every few seconds, beside busy terminals. */
  readonly peekSessions = async (sessionIds: readonly string[]): Promise<SessionPeek[]> => {
    const { store, states, mirror } = this.deps
    // Ids without a stored session are dropped silently, so the answer may be shorter than the
    // question. Callers have to match peeks by `sessionId`, not by position.
    const stored = storedSessionIds(store)
    const peeks: SessionPeek[] = []
    for await (const sessionId of gently(sessionIds.filter(id => stored.has(id)))) {
      // Output may still be on its way into the mirror; without this wait, the last line could be
      // an older one.
      await mirror.flush(sessionId)
      const { text, isRecap } = mirror.summary(sessionId)
      peeks.push({
        sessionId,
        ...states.read(sessionId),
        lastLine: text,
        lastLineIsRecap: isRecap,
        lastOutputAt: mirror.lastOutputAt(sessionId),
      })
    }
    return peeks
  }
}

/**
 * `holds` relies on this lower case. A query of blanks only is trimmed to nothing, which every
 * text includes, so it filters nothing out.
 */
function wordsOf(query = ''): string {
  return query.trim().toLowerCase()
}

/**
 * The query is one phrase, not separate words: "api test" is found in "My API tests" but not in
 * "test api". It has to lie within a single text, never across two.
 */
function holds(wanted: string, texts: readonly string[]): boolean {
  return texts.some(text => text.toLowerCase().includes(wanted))
}
