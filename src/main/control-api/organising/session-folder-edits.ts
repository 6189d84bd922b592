/*
 * Answers callers' requests to list, make, rename, delete and fill session folders. A reference is
 * first resolved to a folder id, then the store is changed by that id, and the answer is read anew
 * from the store and the session records. Changes to the set of folders go out as one broadcast of
 * the whole list, while a changed membership is told for each session through the records. Which
 * sessions a folder holds is worked out from the sessionFolderId on each session.
 */
import type { Broadcast } from '../../../bridge/types'
import { sessionIndex } from '../../../shared/organisation/relations'
import type { SessionFolder } from '../../../shared/organisation/session-folders'
import { ambiguousFolder } from '../../new-sessions/folders'
import { cutName } from '../../new-sessions/names'
import type { SessionFolders } from '../../organisation/session-folders'
import type { SessionRecords } from '../../records/session-records'
import { Refusal } from '../../refusal'
import type { Descriptions, SessionDescription } from '../sessions/descriptions'
import { requireName } from './session-edits'

interface SessionFolderDescription {
  id: string
  name: string
  createdAt: string
  sessions: { id: string; name: string; workspaceName: string }[]
}

interface SessionFolderEditsDependencies {
  broadcast: Broadcast
  records: SessionRecords
  descriptions: Descriptions
  sessionFolders: SessionFolders
}

/** The folders of the all-sessions list. Callers name one by its id or, where only one has it, its name. */
export class SessionFolderEdits {
  constructor(private readonly deps: SessionFolderEditsDependencies) {}

  /**
   * The session index is built once and then filtered for each folder, so a folder without
   * sessions is still listed, with an empty array.
   */
  readonly listSessionFolders = (): SessionFolderDescription[] => {
    const entries = [...sessionIndex(this.deps.records.workspaces()).values()]
    return this.deps.sessionFolders.list().map(({ id, name, createdAt }) => ({
      id,
      name,
      createdAt: new Date(createdAt).toISOString(),
      sessions: entries
        .filter(({ session }) => session.sessionFolderId === id)
        .map(({ workspace, session }) => ({
          id: session.id,
          name: session.name,
          workspaceName: workspace.name,
        })),
    }))
  }

  /** A folder that has the name already is answered in place of a new one. */
  readonly createSessionFolder = (name: string): { folder: SessionFolderDescription; created: boolean } => {
    const made = this.deps.sessionFolders.createOrGet(cutName(name))
    if (!made) throw new Refusal('bad_request', 'name must not be empty.')
    // When the name was taken already the list is as before, so nothing is broadcast.
    if (made.created) this.broadcastFolders()
    return { folder: this.describe(made.folder.id), created: made.created }
  }

  readonly renameSessionFolder = (reference: string, name: string): SessionFolderDescription => {
    const { sessionFolders } = this.deps
    const { id } = this.requireSessionFolder(reference)
    const cleaned = requireName(name)
    // The folder itself is left out of the comparison. If f1 is named "Work", renaming f1 to
    // "Work" finds only itself and goes through, while renaming f2 to "Work" finds f1 and is
    // refused before anything changes.
    if (sessionFolders.findByName(cleaned).some(other => other.id !== id)) {
      const message = `Another session folder is already named "${cleaned}".`
      throw new Refusal('name_taken', message)
    }
    sessionFolders.rename(id, cleaned)
    this.broadcastFolders()
    return this.describe(id)
  }

  /** The folder's sessions stay open, in none. */
  readonly deleteSessionFolder = (reference: string): { removed: true; releasedSessions: number } => {
    const { sessionFolders, records } = this.deps
    const { id } = this.requireSessionFolder(reference)
    // Read before the removal, while the folder still has its sessions: the ids are needed
    // afterwards to tell of each session and to count them.
    const released = sessionFolders.sessionIdsIn(id)
    sessionFolders.remove(id)
    this.broadcastFolders()
    for (const sessionId of released) records.tellUpdated(sessionId)
    return { removed: true, releasedSessions: released.length }
  }

  /** Null takes the session out of its folder. */
  readonly moveSessionToFolder = (sessionId: string, reference: string | null): SessionDescription => {
    const { sessionFolders, records, descriptions } = this.deps
    // The result is dropped, as the call is here for its check: an unknown session should be
    // refused before the folder is looked up or anything is moved.
    records.requireSession(sessionId)
    const folderId = reference === null ? null : this.requireSessionFolder(reference).id
    sessionFolders.moveSession(sessionId, folderId)
    return descriptions.session(records.tellUpdated(sessionId))
  }

  /**
   * Three outcomes are told apart here. The word 'ambiguous' has to be tested first, because as a
   * non-empty string it would pass the truth test meant for a folder.
   */
  private requireSessionFolder(reference: string): SessionFolder {
    const folder = this.deps.sessionFolders.resolve(reference)
    if (folder === 'ambiguous') throw ambiguousFolder(reference)
    if (folder) return folder
    throw new Refusal('folder_not_found', `No session folder "${reference}".`)
  }

  /**
   * Picks one folder out of the full list, so both answers have the same shape. The id must be in
   * the store at that moment, which holds after creating or renaming but not after a removal.
   */
  private describe(folderId: string): SessionFolderDescription {
    return this.listSessionFolders().find(({ id }) => id === folderId)!
  }

  private broadcastFolders(): void {
    const { broadcast, sessionFolders } = this.deps
    broadcast('sessionFolders', sessionFolders.list())
  }
}
