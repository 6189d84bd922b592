import type { Broadcast } from '../../bridge/types'
import type { ControlApiSessionEvent } from '../../shared/control-api/session-event'
import { isSameId } from '../../shared/conversation-ids'
import { findSession, findWorkspace, type SessionEntry } from '../../shared/records/lists'
import type { TerminalSession, Workspace } from '../../shared/records/workspaces'
import { Refusal } from '../refusal'
import { type RecordStore, storedWorkspaces } from './store'

/** The stored sessions and workspaces, with a notice to the windows for each change. */
export class SessionRecords {
  constructor(
    private readonly store: RecordStore,
    private readonly broadcast: Broadcast,
  ) {}

  /** Read anew at each call, and free to be changed. */
  workspaces(): Workspace[] {
    return storedWorkspaces(this.store)
  }

  findSession(sessionId: string): SessionEntry | undefined {
    return findSession(this.workspaces(), sessionId)
  }

  hasSession(sessionId: string): boolean {
    return this.findSession(sessionId) !== undefined
  }

  /**
   * The session of this id, or the one that is linked to the conversation of this id: the commands of an agent may know no
   * other. Undefined when there is neither.
   */
  idOf(name: string): string | undefined {
    const sessions = this.workspaces().flatMap(workspace => workspace.sessions)
    const named = sessions.find(({ id }) => id === name)
    return (named ?? sessions.find(({ cliSessionId }) => isSameId(cliSessionId, name)))?.id
  }

  requireSession(sessionId: string, workspaces = this.workspaces()): SessionEntry {
    const entry = findSession(workspaces, sessionId)
    if (entry) return entry
    const message = `No session with id ${sessionId}. It may have been closed.`
    throw new Refusal('not_found', message)
  }

  requireWorkspace(workspaceId: string, workspaces = this.workspaces()): Workspace {
    const workspace = findWorkspace(workspaces, workspaceId)
    if (workspace) return workspace
    throw new Refusal('workspace_not_found', `No workspace with id ${workspaceId}.`)
  }

  /** Changes a session in place, unless `change` answers false, and answers it as it is now. */
  changeSession(
    sessionId: string,
    // biome-ignore lint/suspicious/noConfusingVoidType: most changes have nothing to answer.
    change: (session: TerminalSession) => boolean | void,
    what: { memoWritten?: true } = {},
  ): SessionEntry {
    const workspaces = this.workspaces()
    const entry = this.requireSession(sessionId, workspaces)
    if (change(entry.session) === false) return entry
    this.store.set('workspaces', workspaces)
    return this.tellUpdated(sessionId, entry, what)
  }

  /** Tells the windows of a session that was changed, also by others than `changeSession`. */
  tellUpdated(
    sessionId: string,
    entry = this.requireSession(sessionId),
    what: { memoWritten?: true } = {},
  ): SessionEntry {
    const { workspace, session } = entry
    this.tell({ type: 'updated', workspaceId: workspace.id, sessionId, session, ...what })
    return entry
  }

  /** Tells the windows what was changed, once it is stored. */
  tell(event: ControlApiSessionEvent): void {
    this.broadcast('controlApiSession', event)
  }
}
