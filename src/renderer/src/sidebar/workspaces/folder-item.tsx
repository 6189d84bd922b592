import { Folder, FolderOpen } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import type { SidebarFolder } from '../../../../shared/records/workspaces'
import styles from './folder-item.module.css'
import { GroupRow } from './group-row'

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
        icon={folder.isExpanded ? <FolderOpen size={14} /> : <Folder size={14} />}
        expanded={folder.isExpanded}
        reorderTitle="Drag to reorder folder"
      />
      {folder.isExpanded && <div className={styles.body}>{children}</div>}
    </div>
  )
}
