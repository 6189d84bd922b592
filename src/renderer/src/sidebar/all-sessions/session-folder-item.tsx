/*
 * Draws one session folder with its heading and, when expanded, its sessions or a place to drop
 * some. Two kinds of drag meet here: sessions dropped on the heading move into the folder, while
 * folders dropped anywhere on the section change the folder order. The id of the dragged folder is
 * kept in the shared sidebar state, where each folder can read it. Dragging and Alt with the arrow
 * keys both end in moveSessionFolder and reorder.
 */
import { Folder, FolderOpen } from 'lucide-react'
import { type DragEvent, type KeyboardEvent, useRef, useState } from 'react'
import type { SessionFolderGroup } from '../../../../shared/organisation/session-folders'
import { useWindow } from '../../model/model'
import { sessionFolderActions } from '../../model/session-folders'
import { dropTarget } from '../../ui/drop-target'
import { GroupRow } from '../../ui/rows/group-row'
import { withMoveKeys } from '../../ui/rows/reorder-list'
import { NestedRows } from '../../ui/rows/row'
import { changeSidebar, editName, openMenu, useSidebar } from '../sidebar-state'
import styles from './all-sessions.module.css'
import { FolderDropRow } from './folder-drop-row'
import { type DropPlace, folderDropPlace, moveSessionFolder } from './session-folders'
import { SidebarSessionList } from './session-list'

const SESSION_FOLDER_DRAG_TYPE = 'application/x-session-folder-id'

interface SessionFolderItemProps extends SessionFolderGroup {
  /** Of all folders that are shown, in order. */
  folderIds: readonly string[]
  canPick: boolean
}

/** A folder of sessions. Its heading is dragged to put the folders in order. */
export function SessionFolderItem({ folder, rows, folderIds, canPick }: SessionFolderItemProps) {
  const { id, name, isExpanded } = folder
  const fontSize = useWindow(model => model.settings.fontSize)
  const showCount = useWindow(model => model.settings.showSessionCount)
  const isRenaming = useSidebar(({ renamingId }) => renamingId === id)
  const isDragging = useSidebar(({ draggingFolderId }) => draggingFolderId === id)
  const header = useRef<HTMLDivElement>(null)
  const { dropPlace, handlers } = useFolderDrop(id, folderIds, header)
  // Null means that the edit was given up, so the name stays. Either way the field is closed.
  const rename = (typed: string | null) => {
    if (typed !== null) void sessionFolderActions.rename(id, typed)
    editName(null)
  }
  // A draggable heading would get in the way of selecting text with the pointer in the name field.
  const drag = {
    draggable: !isRenaming,
    onDragStart: ({ dataTransfer }: DragEvent) => {
      dataTransfer.setData(SESSION_FOLDER_DRAG_TYPE, id)
      dataTransfer.effectAllowed = 'move'
      // Browsers do not let a page read the drag data before the drop, so the id is also kept in
      // state for the checks made while dragging.
      changeSidebar({ draggingFolderId: id })
    },
    // Also runs when the drag ends outside any target, so no folder is left marked as dragged.
    onDragEnd: () => changeSidebar({ draggingFolderId: null }),
  }
  return (
    <section
      className={styles.folder}
      data-session-folder={id}
      data-drop={dropPlace}
      data-dragging={isDragging}
      aria-label={name}
      onKeyDown={event => moveByKey(event, id, folderIds)}
      {...handlers}
    >
      <FolderDropRow ref={header} folderId={id} {...drag}>
        <GroupRow
          name={name}
          kind="folder"
          icon={isExpanded ? <FolderOpen size={14} /> : <Folder size={14} />}
          title={isRenaming ? undefined : withMoveKeys('Drag to reorder the folders')}
          fontSize={fontSize}
          count={showCount ? rows.length : 0}
          expanded={isExpanded}
          onToggle={() => sessionFolderActions.toggleExpanded(id)}
          onContextMenu={event => {
            // These are the rows in the group as given, so sessions that a filter hides are not
            // among them.
            const ids = rows.map(({ session }) => session.id)
            openMenu(event, 'session-folder', id, { sessionIds: ids })
          }}
          onRename={isRenaming ? rename : undefined}
        />
      </FolderDropRow>
      {isExpanded && (
        <NestedRows>
          {rows.length > 0 ? (
            <SidebarSessionList entries={rows} dividePinned canPick={canPick} />
          ) : (
            <FolderDropRow folderId={id} className={styles.emptyFolder}>
              Drag sessions here
            </FolderDropRow>
          )}
        </NestedRows>
      )}
    </section>
  )
}

/** Lets other folders be dropped before or after this one. */
function useFolderDrop(
  id: string,
  folderIds: readonly string[],
  header: React.RefObject<HTMLElement | null>,
) {
  const [dropPlace, setDropPlace] = useState<DropPlace>()
  const draggedId = () => useSidebar.getState().draggingFolderId
  const placeOf = ({ target, clientY }: DragEvent): DropPlace => {
    // Only the heading is split at its middle. Over the rows of an open folder the answer is
    // 'after', since they are below the heading.
    const isOverHeader = target instanceof Node && header.current!.contains(target)
    return isOverHeader ? folderDropPlace(clientY, header.current!.getBoundingClientRect()) : 'after'
  }
  const handlers = dropTarget({
    // Null means that no folder is being dragged, as when a session passes over. The folder itself
    // is refused too.
    accepts: () => ![null, id].includes(draggedId()),
    onOver: event => setDropPlace(placeOf(event)),
    onLeave: () => setDropPlace(undefined),
    onDrop: event => {
      // Read the id before the next line clears it. The place is worked out from the drop event
      // itself, not from the last state that was drawn.
      const dropped = draggedId()!
      changeSidebar({ draggingFolderId: null })
      reorder(folderIds, moveSessionFolder(folderIds, dropped, id, placeOf(event)))
    },
  })
  return { dropPlace, handlers }
}

/** With Alt, the arrow keys move the folder whose heading has the keyboard. */
function moveByKey(event: KeyboardEvent<HTMLElement>, id: string, folderIds: readonly string[]): void {
  const isUp = event.key === 'ArrowUp'
  if (!event.altKey || (!isUp && event.key !== 'ArrowDown')) return
  // The section also hears keys from the session rows inside it. Those are left alone, so Alt with
  // an arrow there does not move the folder.
  if (!(event.target as Element).closest('[data-kind="folder"]')) return
  event.preventDefault()
  event.stopPropagation()
  // At either end there is no neighbor and nothing moves: in a b c, a moved up looks at index -1
  // and gets undefined. Moving b up finds a and gives b a c.
  const neighbor = folderIds[folderIds.indexOf(id) + (isUp ? -1 : 1)]
  if (neighbor) reorder(folderIds, moveSessionFolder(folderIds, id, neighbor, isUp ? 'before' : 'after'))
}

function reorder(before: readonly string[], after: readonly string[]): void {
  // moveSessionFolder returns the very same array when the order stays, so comparing references is
  // enough to avoid a needless save.
  if (after !== before) void sessionFolderActions.reorder(after)
}
