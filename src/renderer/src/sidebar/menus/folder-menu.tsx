/*
 * Builds one context menu for several kinds of folder out of the callbacks it is given. An action
 * whose callback is absent has no item, so the host decides what a folder can do by what it
 * passes. The copy items come as one group with their count and both callbacks, and their presence
 * also widens the menu from 144 to 176 pixels.
 */
import { Copy, Hash, Pencil, Plus, Trash2 } from 'lucide-react'
import { Menu, MenuItem, MenuRule } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'

interface FolderContextMenuProps {
  at: MenuPoint
  /** Names the folder to who can't see it. */
  label: string
  /**
   * Together with onRename it brings a rule between the two items; either one alone is drawn
   * without it.
   */
  onNewSession?(): void
  onRename?(): void
  /** What can be copied of a folder of sessions. */
  copies?: { sessionCount: number; onCopyName(): void; onCopySessionIds(): void }
  /**
   * Leaving it out is how a host offers a group that can't be deleted.
   */
  onDelete?(): void
  onClose(): void
}

/** For folders of workspaces and of sessions, and for the sessions in none: each has what it can do. */
export function FolderContextMenu({ at, label, copies, ...props }: FolderContextMenuProps) {
  const { onNewSession, onRename, onDelete, onClose } = props
  return (
    <Menu kind="folder" label={label} at={at} width={copies ? 176 : 144} onClose={onClose}>
      {onNewSession && (
        <MenuItem icon={<Plus size={14} />} onChoose={onNewSession}>
          New Session…
        </MenuItem>
      )}
      {onNewSession && onRename && <MenuRule />}
      {onRename && (
        <MenuItem icon={<Pencil size={14} />} onChoose={onRename}>
          Rename
        </MenuItem>
      )}
      {copies && <CopyItems {...copies} />}
      {onDelete && (
        <MenuItem danger icon={<Trash2 size={14} />} onChoose={onDelete}>
          Delete Folder
        </MenuItem>
      )}
    </Menu>
  )
}

/**
 * Draws a rule above and below its items, so the menu around it adds none. With a count of 0 the
 * IDs can't be copied, the tooltip says why, and the hint is left out instead of showing a 0.
 */
function CopyItems({
  sessionCount,
  onCopyName,
  onCopySessionIds,
}: NonNullable<FolderContextMenuProps['copies']>) {
  return (
    <>
      <MenuRule />
      <MenuItem icon={<Copy size={14} />} onChoose={onCopyName}>
        Copy Name
      </MenuItem>
      <MenuItem
        icon={<Hash size={14} />}
        hint={sessionCount || undefined}
        disabled={sessionCount === 0}
        title={
          sessionCount === 0
            ? 'No sessions in this folder'
            : `The ${sessionCount} session IDs in this folder, one per line`
        }
        onChoose={onCopySessionIds}
      >
        Copy Session IDs
      </MenuItem>
      <MenuRule />
    </>
  )
}
