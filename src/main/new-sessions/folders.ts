import { randomUUID } from 'node:crypto'
import type { SessionFolder } from '../../shared/organisation/session-folders'
import { DEFAULT_CONTROL_API } from '../../shared/records/settings'
import type { SidebarFolder } from '../../shared/records/workspaces'
import type { SessionFolders } from '../organisation/session-folders'
import { getFolders } from '../records/sidebar-folders'
import { type RecordStore, storedSettings } from '../records/store'
import { Refusal } from '../refusal'
import { cutName, named } from './names'

interface Resolved<Folder> {
  folder: Folder
  created: boolean
}

/** The sidebar folder for a new workspace, not stored yet when it is new as well; null for the top level. */
export function resolveFolder(
  store: RecordStore,
  requested: string | undefined,
): Resolved<SidebarFolder> | null {
  const { aiFolderName } = { ...DEFAULT_CONTROL_API, ...storedSettings(store).controlApi }
  const name = cutName(requested ?? aiFolderName)
  if (name === '') return null
  const folders = getFolders(store)
  const known = folders.find(({ id }) => id === name) ?? folders.find(named(name))
  if (known) return { folder: known, created: false }
  return { folder: { id: randomUUID(), name, isExpanded: true, createdAt: Date.now() }, created: true }
}

/** The session folder by id or name, made when there is none; null when none was asked for. */
export function resolveSessionFolder(
  sessionFolders: Pick<SessionFolders, 'resolve' | 'createOrGet'>,
  reference = '',
): Resolved<SessionFolder> | null {
  const known = sessionFolders.resolve(reference)
  if (known === null) return sessionFolders.createOrGet(reference)
  if (known !== 'ambiguous') return { folder: known, created: false }
  throw ambiguousFolder(reference)
}

export function ambiguousFolder(reference: string): Refusal {
  const message = `More than one session folder is named "${reference}". Use its id (list the folders).`
  return new Refusal('ambiguous_folder', message)
}
