/*
 * Draws a folder's heading row and, while the folder is expanded, the rows handed to it as
 * children. Whether it is expanded comes with the folder record from the model, and whether its
 * name is being edited comes from the sidebar state, so this component keeps no state of its own.
 */
import { Folders } from 'lucide-react'
import type { ReactNode } from 'react'
import type { SidebarFolder } from '../../../../shared/records/workspaces'
import { handleRenameFolder, handleToggleFolderExpanded } from '../../model/edits/folders'
import { useWindow } from '../../model/model'
import { GroupRow } from '../../ui/rows/group-row'
import { NestedRows } from '../../ui/rows/row'
import { editName, openMenu, useSidebar } from '../sidebar-state'

interface FolderItemProps {
  folder: SidebarFolder
  /** Of its workspaces. */
  count: number
  children: ReactNode
}

/** A folder of workspaces. */
export function FolderItem({ folder, count, children }: FolderItemProps) {
  const { id, isExpanded } = folder
  const fontSize = useWindow(model => model.settings.fontSize)
  const showCount = useWindow(model => model.settings.showSessionCount)
  // The selector gives a boolean, so a change of the renamed id redraws just the folders for which
  // the answer changes.
  const isRenaming = useSidebar(({ renamingId }) => renamingId === id)
  // Null ends the editing without a new name. The field closes in both cases, without waiting for
  // the rename to be done.
  const rename = (name: string | null) => {
    if (name !== null) void handleRenameFolder(id, name)
    editName(null)
  }
  return (
    <div data-sidebar-folder={id}>
      <GroupRow
        fontSize={fontSize}
        count={showCount ? count : 0}
        onToggle={() => handleToggleFolderExpanded(id)}
        onContextMenu={event => openMenu(event, 'folder', id)}
        onRename={isRenaming ? rename : undefined}
        name={folder.name}
        kind="folder"
        icon={<Folders size={14} />}
        expanded={isExpanded}
        reorderTitle="Drag to reorder folder"
      />
      {isExpanded && <NestedRows>{children}</NestedRows>}
    </div>
  )
}
