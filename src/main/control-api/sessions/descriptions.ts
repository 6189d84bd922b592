/*
 * Turns stored records and live terminal state into the plain objects that outside callers
 * receive. The getters look a record up by its id and hand it to `session` or `workspace`, which
 * lists call directly with records and folders that they have already read. Nothing is kept
 * between calls, so a description is true only for the moment in which it was made. Most values
 * that a record lacks become null or an empty text, so that callers find the same keys each time.
 */
import { labelsOf, type SessionLabels } from '../../../shared/records/labels'
import type { SessionEntry } from '../../../shared/records/lists'
import type { RemoteClaudeAccount, RemoteTarget, Workspace } from '../../../shared/records/workspaces'
import type { SessionFolders } from '../../organisation/session-folders'
import type { SessionRecords } from '../../records/session-records'
import { getFolders } from '../../records/sidebar-folders'
import type { RecordStore } from '../../records/store'
import type { TerminalMirror } from '../../terminal/mirror/terminal-mirror'
import type { Orchestrators } from './orchestrators'
import type { SessionState, SessionStates } from './session-states'

/**
 * Serves both the folders of sessions and those of workspaces, which come from different lists.
 */
interface FolderReference {
  id: string
  name: string
}

/** A session as callers from outside see it. Times are ISO 8601 texts. */
export interface SessionDescription extends SessionLabels {
  id: string
  name: string
  workspaceId: string
  workspaceName: string
  cwd: string
  /**
   * For a remote session this is the command of the remote target, not the session's initial one.
   */
  command: string | null
  state: SessionState
  /**
   * True when the agent's activity is "waiting" or the screen asks a yes-or-no question. It is
   * separate from `state`, so a session may be idle without waiting for input.
   */
  awaitingInput: boolean
  aiControlled: boolean
  /** Empty without a mark, as is the time. */
  controlledBy: string
  connectedAt: string
  /** What was printed before Orvane began to follow the terminal is missing from its screen. */
  screenPartial: boolean
  memo: string
  /**
   * Null until the session has opened another, and again once its shell has ended or it has not
   * been heard from for about half an hour.
   */
  orchestrator: { since: string; lastSeen: string; client: string; openedCount: number } | null
  /**
   * Outlasts the opener's own `orchestrator` entry: after the opener's shell has ended, this still
   * names it.
   */
  openedBy: string | null
  sessionFolder: FolderReference | null
  remote: RemoteDescription | null
  /**
   * The first page is the memo itself, so there is at least one page, if an empty one.
   */
  memoPages: string[]
}

interface RemoteDescription {
  host: string
  cwd: string | null
  hostId: string | null
  claudeAccount: { via: string; name: string | null; note: string | null } | null
}

export interface WorkspaceDescription {
  id: string
  name: string
  path: string
  kind: 'home' | 'playground' | 'worktree' | 'folder'
  /**
   * Left out when unknown, unlike the other fields, which are then null or empty.
   */
  branchName?: string
  sessionCount: number
  aiSessionCount: number
  folder: FolderReference | null
  /**
   * Follows from whether the record has an AI registration; "user" stands for every other
   * workspace.
   */
  registeredBy: 'ai' | 'user'
  registeredByClient: string
  /** Goes away with its last session. */
  ephemeral: boolean
}

interface DescriptionsDependencies {
  store: RecordStore
  records: SessionRecords
  states: SessionStates
  orchestrators: Orchestrators
  sessionFolders: Pick<SessionFolders, 'list'>
  mirror: Pick<TerminalMirror, 'isPartial'>
}

export class Descriptions {
  constructor(private readonly deps: DescriptionsDependencies) {}

  readonly getSession = (sessionId: string): SessionDescription =>
    this.session(this.deps.records.requireSession(sessionId))

  readonly getWorkspace = (workspaceId: string): WorkspaceDescription =>
    this.workspace(this.deps.records.requireWorkspace(workspaceId))

  /** Whoever describes many reads the folders once. */
  session(
    { workspace, session }: SessionEntry,
    folders: readonly FolderReference[] = this.deps.sessionFolders.list(),
  ): SessionDescription {
    const { states, orchestrators, mirror } = this.deps
    const { id, aiControl, remote, memo = '' } = session
    // Asked once and used below for all four values, or null for a session that counts as no
    // orchestrator.
    const orchestrator = orchestrators.describe(id)
    return {
      id,
      name: session.name,
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      cwd: session.cwd,
      command: (remote ? remote.command : session.initialCommand) ?? null,
      ...states.read(id),
      aiControlled: aiControl !== undefined,
      controlledBy: aiControl?.client ?? '',
      connectedAt: aiControl ? isoTime(aiControl.since) : '',
      screenPartial: mirror.isPartial(id),
      memo,
      orchestrator: orchestrator && {
        since: isoTime(orchestrator.since),
        lastSeen: isoTime(orchestrator.lastSeen),
        client: orchestrator.client,
        openedCount: orchestrator.openedCount,
      },
      openedBy: orchestrators.openerOf(id),
      sessionFolder: reference(folders, session.sessionFolderId),
      remote: remote ? describeRemote(remote) : null,
      memoPages: [memo, ...(session.memoPages ?? [])],
      ...labelsOf(session),
    }
  }

  workspace(
    workspace: Workspace,
    folders: readonly FolderReference[] = getFolders(this.deps.store),
  ): WorkspaceDescription {
    // `sessions` serves only for counting; the sessions themselves are not part of the
    // description.
    const { id, name, path, branchName, sessions, aiRegistration } = workspace
    return {
      id,
      name,
      path,
      kind: kindOf(workspace),
      ...(branchName === undefined ? {} : { branchName }),
      sessionCount: sessions.length,
      aiSessionCount: sessions.filter(session => session.aiControl).length,
      folder: reference(folders, workspace.folderId),
      registeredBy: aiRegistration ? 'ai' : 'user',
      registeredByClient: aiRegistration?.client ?? '',
      ephemeral: aiRegistration?.ephemeral === true,
    }
  }
}

/**
 * The order decides: a workspace flagged as home is "home" even if it also has a parent, and only
 * one without either flag is judged by its parent.
 */
function kindOf({ isHome, isPlayground, parentWorkspaceId }: Workspace): WorkspaceDescription['kind'] {
  if (isHome) return 'home'
  if (isPlayground) return 'playground'
  return parentWorkspaceId ? 'worktree' : 'folder'
}

/**
 * Gives null for a record without a folder and for an id whose folder is no longer in the list.
 * Only id and name are copied, so whatever else a stored folder holds stays inside.
 */
function reference(folders: readonly FolderReference[], id: string | undefined): FolderReference | null {
  const folder = folders.find(folder => folder.id === id)
  return folder ? { id: folder.id, name: folder.name } : null
}

/**
 * Optional fields become null here, because undefined ones would vanish from JSON.
 */
function describeRemote({ host, cwd, hostId, claudeAccount }: RemoteTarget): RemoteDescription {
  return {
    host,
    cwd: cwd ?? null,
    hostId: hostId ?? null,
    claudeAccount: claudeAccount ? describeAccount(claudeAccount) : null,
  }
}

function describeAccount({ via, name, note }: RemoteClaudeAccount) {
  return { via, name: name ?? null, note: note ?? null }
}

/**
 * Takes milliseconds since 1970 and answers in UTC: 0 becomes "1970-01-01T00:00:00.000Z". A value
 * that is no valid time throws a RangeError.
 */
function isoTime(time: number): string {
  return new Date(time).toISOString()
}
