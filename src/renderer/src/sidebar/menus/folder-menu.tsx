import { Pencil, Trash2 } from 'lucide-react'
import type { SidebarFolder } from '../../../../shared/records/workspaces'
import { Menu, MenuItem } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'

interface FolderContextMenuProps {
  at: MenuPoint
  folder: SidebarFolder
  onRename(): void
  onDelete(): void
  onClose(): void
}

export function FolderContextMenu({ at, folder, onRename, onDelete, onClose }: FolderContextMenuProps) {
  return (
    <Menu kind="folder" label={folder.name} at={at} width={144} onClose={onClose}>
      <MenuItem icon={<Pencil size={14} />} onChoose={onRename}>
        Rename
      </MenuItem>
      <MenuItem danger icon={<Trash2 size={14} />} onChoose={onDelete}>
        Delete Folder
      </MenuItem>
    </Menu>
  )
}
