/*
 * Splits the given sessions by folder and draws a section for each folder, then a heading for
 * those in none. It keeps no state of its own: whether the last group is open is stored with the
 * view. The entries arrive filtered and in order.
 */
import { groupBySessionFolder, type SessionFolder } from '../../../../shared/organisation/session-folders'
import type { SessionEntry } from '../../../../shared/records/lists'
import { useWindow } from '../../model/model'
import { GroupRow } from '../../ui/rows/group-row'
import { openMenu } from '../sidebar-state'
import { changeView, useStoredView } from '../sidebar-view'
import styles from './all-sessions.module.css'
import { FolderDropRow } from './folder-drop-row'
import { SessionFolderItem } from './session-folder-item'
import { SidebarSessionList } from './session-list'

interface SidebarAllSessionsProps {
  entries: readonly SessionEntry[]
  /** Those to show. */
  sessionFolders: readonly SessionFolder[]
  canPick: boolean
}

/** All sessions in the folders that the person made for them, and the others below. */
export function SidebarAllSessions({ entries, sessionFolders, canPick }: SidebarAllSessionsProps) {
  const { folders, unfiled } = groupBySessionFolder(entries, sessionFolders)
  // Each folder gets the ids of all of them, because moving one needs its neighbors.
  const folderIds = sessionFolders.map(({ id }) => id)
  const isOpen = useStoredView(view => view.noFolderExpanded)
  const rows = <SidebarSessionList entries={unfiled} dividePinned canPick={canPick} />
  // Without folders the plain list is enough, and no heading is drawn.
  if (folders.length === 0) return rows
  return (
    <>
      {folders.map(group => (
        <SessionFolderItem key={group.folder.id} {...group} folderIds={folderIds} canPick={canPick} />
      ))}
      <NoFolderRow count={unfiled.length} isOpen={isOpen} />
      {isOpen && unfiled.length > 0 && <div className={styles.unfiled}>{rows}</div>}
    </>
  )
}

/**
 * This heading stays even with a count of 0, because dropping a session on it is what takes the
 * session out of its folder.
 */
function NoFolderRow({ count, isOpen }: { count: number; isOpen: boolean }) {
  const fontSize = useWindow(model => model.settings.fontSize)
  const showCount = useWindow(model => model.settings.showSessionCount)
  return (
    <FolderDropRow folderId={null} className={styles.noFolder}>
      <GroupRow
        name="No folder"
        kind="folder"
        fontSize={fontSize}
        count={showCount ? count : 0}
        expanded={isOpen}
        onToggle={() => changeView({ noFolderExpanded: !isOpen })}
        onContextMenu={event => openMenu(event, 'no-folder', '')}
      />
    </FolderDropRow>
  )
}
