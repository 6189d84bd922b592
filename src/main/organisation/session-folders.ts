/*
 * Keeps folders as one list, while membership lives on the sessions as sessionFolderId. So there
 * are two stored values: the folder list, written through StoredList, and the workspaces, written
 * through changeSessions. Each operation reads afresh and writes the whole value back, with
 * nothing cached between calls. Removing a folder has to deal with both values; moving a session
 * checks the first and writes the second.
 */
import { randomUUID } from 'node:crypto'
import type { SessionFolder } from '../../shared/organisation/session-folders'
import { inGivenOrder } from '../../shared/records/order'
import type { TerminalSession } from '../../shared/records/workspaces'
import { trimName } from '../../shared/text/clean-line'
import { type RecordStore, storedWorkspaces } from '../records/store'
import { StoredList } from './stored-list'

/**
 * Anything but text becomes an empty name, which callers take as none. Storing and comparing share
 * this trimming, so a name is found in the form in which it was saved.
 */
const nameOf = (name: unknown) => (typeof name === 'string' ? trimName(name) : '')

/** Folders that sessions of any workspace are put into. A session's own record names its folder. */
export class SessionFolders {
  private readonly stored: StoredList<'sessionFolders'>

  constructor(private readonly store: RecordStore) {
    this.stored = new StoredList(store, 'sessionFolders')
  }

  list(): SessionFolder[] {
    return this.stored.read()
  }

  /** Null without a name. */
  create(name: unknown, now = Date.now()): SessionFolder | null {
    const trimmed = nameOf(name)
    if (trimmed === '') return null
    const folder = { id: randomUUID(), name: trimmed, isExpanded: true, createdAt: now }
    // A new folder goes to the end of the list, whose order is the one that reorder changes.
    this.stored.write([...this.list(), folder])
    return folder
  }

  /** Two folders may share a name. */
  findByName(name: unknown): SessionFolder[] {
    const wanted = nameOf(name).toLowerCase()
    // Case doesn't matter: 'WORK' finds 'work'. An empty name finds nothing, even if a stored
    // folder had one.
    return wanted === '' ? [] : this.list().filter(folder => nameOf(folder.name).toLowerCase() === wanted)
  }

  /** Finds a folder by its id or, when only one has it, its name. */
  resolve(reference: string): SessionFolder | 'ambiguous' | null {
    // An id wins over a name, so a folder that is named like another's id can't hide that other
    // one.
    const byId = this.list().find(({ id }) => id === reference)
    if (byId) return byId
    // The first two matches are enough, as a second one already makes the name ambiguous.
    const [folder, another] = this.findByName(reference)
    return another ? 'ambiguous' : (folder ?? null)
  }

  createOrGet(name: unknown, now = Date.now()): { folder: SessionFolder; created: boolean } | null {
    // When several folders share the name, the first in the list is taken, unlike in resolve. An
    // empty name finds none, and the null from create is then passed on.
    const [known] = this.findByName(name)
    if (known) return { folder: known, created: false }
    const folder = this.create(name, now)
    return folder && { folder, created: true }
  }

  sessionIdsIn(folderId: string): string[] {
    // Folders hold no session ids, so the sessions of all workspaces are searched.
    return storedWorkspaces(this.store)
      .flatMap(({ sessions }) => sessions)
      .filter(session => session.sessionFolderId === folderId)
      .map(session => session.id)
  }

  rename(folderId: string, name: unknown): boolean {
    const trimmed = nameOf(name)
    // An unknown folder gives false. Giving a folder the name that it already has still writes and
    // answers true.
    return trimmed !== '' && this.change([folderId], folder => ({ ...folder, name: trimmed }))
  }

  setExpanded(folderIds: readonly string[], isExpanded: boolean): boolean {
    return this.change(folderIds, folder => ({ ...folder, isExpanded }))
  }

  /** The folder's sessions stay, in none. */
  remove(folderId: string): boolean {
    const removed = this.stored.keep(({ id }) => id !== folderId)
    // Runs whatever the line before found, so sessions that still name a folder missing from the
    // list are released too. Either result makes the answer true.
    const released = this.changeSessions(
      session => session.sessionFolderId === folderId,
      session => delete session.sessionFolderId,
    )
    return removed > 0 || released
  }

  /** Folders that are not named keep their order behind the others. */
  reorder(folderIds: readonly string[]): boolean {
    const folders = this.list()
    const ordered = inGivenOrder(folders, folderIds)
    // Compares the objects themselves, place by place. An order that moves nothing isn't written
    // and answers false.
    if (ordered.every((folder, place) => folder === folders[place])) return false
    this.stored.write(ordered)
    return true
  }

  /** Without a folder, takes the session out of the one that it is in. */
  moveSession(sessionId: string, folderId: string | null): boolean {
    // Keeps a session from naming a folder that doesn't exist. Null skips the check, as it only
    // takes the session out.
    if (folderId !== null && !this.list().some(({ id }) => id === folderId)) return false
    return this.changeSessions(
      ({ id }) => id === sessionId,
      session => {
        // The key is deleted and not set to null, so being in no folder has a single form in the
        // records.
        if (folderId === null) delete session.sessionFolderId
        else session.sessionFolderId = folderId
      },
    )
  }

  private change(folderIds: readonly string[], change: (folder: SessionFolder) => SessionFolder): boolean {
    const folders = this.list()
    // One known id is enough to go on, and unknown ones are passed over: with folders a and b,
    // ['a', 'x'] changes a and answers true.
    if (!folders.some(({ id }) => folderIds.includes(id))) return false
    this.stored.write(folders.map(folder => (folderIds.includes(folder.id) ? change(folder) : folder)))
    return true
  }

  private changeSessions(
    isMeant: (session: TerminalSession) => boolean,
    change: (session: TerminalSession) => void,
  ): boolean {
    const workspaces = storedWorkspaces(this.store)
    const sessions = workspaces.flatMap(({ sessions }) => sessions).filter(isMeant)
    if (sessions.length === 0) return false
    // The filtered sessions are the same objects that the workspaces hold, so change must alter
    // them in place; the array written next then carries the changes. A callback that returned a
    // new session would have no effect.
    sessions.forEach(change)
    this.store.set('workspaces', workspaces)
    return true
  }
}
