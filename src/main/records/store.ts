import { DocumentStore } from '../../platform/document-store'
import type { Checklist } from '../../shared/organisation/checklists'
import type { InboxRequest } from '../../shared/organisation/inbox'
import type { SessionRelation } from '../../shared/organisation/relations'
import type { SessionFolder } from '../../shared/organisation/session-folders'
import type { SessionTabState } from '../../shared/organisation/session-tabs'
import {
  CHECKLISTS,
  INBOX_REQUESTS,
  SESSION_FOLDERS,
  SESSION_IDS,
  SESSION_RELATIONS,
} from '../../shared/organisation/shapes'
import type { StoredPlugins } from '../../shared/plugins/plugins'
import { PLUGINS } from '../../shared/plugins/shapes'
import { findSession, type SessionPlace } from '../../shared/records/lists'
import { type AppSettings, DEFAULT_SETTINGS } from '../../shared/records/settings'
import { CUSTOM_TEMPLATES, FOLDERS, SETTINGS, SIDEBAR_FOLDERS, WORKSPACES } from '../../shared/records/shapes'
import type {
  CustomTemplate,
  SidebarFolder,
  TerminalSession,
  Workspace,
} from '../../shared/records/workspaces'
import type { AutocronJob, AutocronRun } from '../../shared/schedule/jobs'
import type { LoopProject, LoopSession } from '../../shared/schedule/loops'
import {
  AUTOCRON_RUNS,
  AUTOCRONS,
  CHECKED_TIMES,
  LOOP_PROJECTS,
  LOOP_SESSIONS,
} from '../../shared/schedule/shapes'
import type { TerminalSize } from '../../shared/terminal'

/** Everything Orvane keeps between runs, apart from terminal histories and logs. */
export interface StoreDocument {
  workspaces: Workspace[]
  folders: SidebarFolder[]
  customTemplates: CustomTemplate[]
  settings: AppSettings
  /** The downloads folder when the file was made. Nothing reads it: playgrounds go where that folder is now. */
  playgroundPath: string
  /** The home folder, and former ones with stored paths below them. */
  homeFolders: string[]

  sessionFolders: SessionFolder[]
  inbox: InboxRequest[]
  checklists: Checklist[]
  sessionRelations: SessionRelation[]
  recentSessions: string[]
  sessionTabs: SessionTabState
  /** Of the terminal that the next start shows first. */
  firstTerminalSize: TerminalSize
  autocrons: AutocronJob[]
  /** The newest first. */
  autocronRuns: AutocronRun[]
  /** By job: up to when its schedule was looked at. */
  autocronCheckedAt: Record<string, number>
  loopProjects: LoopProject[]
  loopSessions: LoopSession[]
  controlApiToken: string
  plugins: StoredPlugins
  remoteHosts: unknown
  gettingStarted: unknown
  /** Of the sessions' conversations, those that had a file when Orvane ended. Missing while it runs. */
  knownConversations: string[]
}

export type RecordStore = DocumentStore<StoreDocument>

/** A new document starts with the person's own shell, where there is one to know: their agents may be found in no other. */
export function openStore(file: string, downloadsFolder: string, ownShell?: string): RecordStore {
  const settings = { ...DEFAULT_SETTINGS, ...(ownShell && { defaultShell: ownShell }) }
  const playgroundPath = downloadsFolder
  return new DocumentStore<StoreDocument>(file, {
    defaults: { workspaces: [], customTemplates: [], settings: DEFAULT_SETTINGS, playgroundPath },
    initial: ownShell ? { playgroundPath, settings } : { playgroundPath },
    shapes: {
      workspaces: WORKSPACES,
      folders: SIDEBAR_FOLDERS,
      customTemplates: CUSTOM_TEMPLATES,
      settings: SETTINGS,
      homeFolders: FOLDERS,
      sessionFolders: SESSION_FOLDERS,
      inbox: INBOX_REQUESTS,
      checklists: CHECKLISTS,
      sessionRelations: SESSION_RELATIONS,
      recentSessions: SESSION_IDS,
      autocrons: AUTOCRONS,
      autocronRuns: AUTOCRON_RUNS,
      autocronCheckedAt: CHECKED_TIMES,
      loopProjects: LOOP_PROJECTS,
      loopSessions: LOOP_SESSIONS,
      plugins: PLUGINS,
      knownConversations: SESSION_IDS,
    },
  })
}

export function storedWorkspaces(store: RecordStore): Workspace[] {
  return store.get('workspaces') ?? []
}

export function storedSession(store: RecordStore, id: string | null): TerminalSession | undefined {
  return storedEntry(store, id)?.session
}

/** Also tells the session's project, but not all that it holds: that would copy its other sessions, too. */
export function storedEntry(store: RecordStore, id: string | null): SessionPlace | undefined {
  return store.getPart('workspaces', workspaces => {
    const found = findSession(workspaces ?? [], id)
    return (
      found && { workspace: { id: found.workspace.id, path: found.workspace.path }, session: found.session }
    )
  })
}

export function storedSessionIds(store: RecordStore): Set<string> {
  return new Set(storedWorkspaces(store).flatMap(workspace => workspace.sessions.map(session => session.id)))
}

export function storedSettings(store: RecordStore): AppSettings {
  return store.get('settings') ?? DEFAULT_SETTINGS
}
