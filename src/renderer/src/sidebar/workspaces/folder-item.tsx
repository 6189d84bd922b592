import { Folders } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import type { SidebarFolder } from '../../../../shared/records/workspaces'
import { GroupRow } from '../../ui/group-row'
import { NestedRows } from '../../ui/row'

interface FolderItemProps {
  folder: SidebarFolder
  fontSize?: number
  /** Of its workspaces; 0 shows none. */
  count: number
  onToggle(): void
  onContextMenu(event: MouseEvent): void
  /** While the name is being edited. */
  onRename?(name: string | null): void
  children: ReactNode
}

/** A folder of workspaces. */
export function FolderItem({ folder, children, ...row }: FolderItemProps) {
  return (
    <div data-sidebar-folder={folder.id}>
      <GroupRow
        {...row}
        name={folder.name}
        kind="folder"
        icon={<Folders size={14} />}
        expanded={folder.isExpanded}
        reorderTitle="Drag to reorder folder"
      />
      {folder.isExpanded && <NestedRows>{children}</NestedRows>}
    </div>
  )
}
