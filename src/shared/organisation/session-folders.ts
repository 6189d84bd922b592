import type { SessionEntry } from '../records/lists'

/** Groups sessions of any workspace in the all-sessions list. A session names the one folder that it is in. */
export interface SessionFolder {
  id: string
  name: string
  isExpanded: boolean
  createdAt: number
}

export interface SessionFolderGroup {
  folder: SessionFolder
  rows: SessionEntry[]
}

/** The folder that the session is in, as long as it is there. */
export function sessionFolderOf({ session }: SessionEntry, folderIds: ReadonlySet<string>): string | null {
  const { sessionFolderId } = session
  return sessionFolderId && folderIds.has(sessionFolderId) ? sessionFolderId : null
}

/** Each folder with its sessions, and those that are in none. All keep their order. */
export function groupBySessionFolder(
  entries: readonly SessionEntry[],
  folders: readonly SessionFolder[],
): { folders: SessionFolderGroup[]; unfiled: SessionEntry[] } {
  const groups = folders.map(folder => ({ folder, rows: [] as SessionEntry[] }))
  const rowsOf = new Map(groups.map(({ folder, rows }) => [folder.id, rows]))
  const unfiled: SessionEntry[] = []
  for (const entry of entries) (rowsOf.get(entry.session.sessionFolderId ?? '') ?? unfiled).push(entry)
  return { folders: groups, unfiled }
}
