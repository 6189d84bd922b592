import type { SessionFolder } from '../../../../shared/organisation/session-folders'
import type { SessionEntry } from '../../../../shared/records/lists'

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

export type DropPlace = 'before' | 'after'

/** The side of a row on which something dragged over it would land. */
export const folderDropPlace = (
  clientY: number,
  { top, height }: Pick<DOMRect, 'top' | 'height'>,
): DropPlace => (clientY < top + height / 2 ? 'before' : 'after')

/** The same list when nothing changes. */
export function moveSessionFolder(
  ids: readonly string[],
  draggedId: string,
  targetId: string,
  place: DropPlace,
): readonly string[] {
  if (draggedId === targetId || !ids.includes(draggedId) || !ids.includes(targetId)) return ids
  const others = ids.filter(id => id !== draggedId)
  const moved = others.toSpliced(others.indexOf(targetId) + (place === 'after' ? 1 : 0), 0, draggedId)
  return moved.every((id, index) => id === ids[index]) ? ids : moved
}
