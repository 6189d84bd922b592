/*
 * Draws the context menu of one terminal session. It changes nothing itself: each item calls back
 * to the host, which opened the menu at a point and has to take it away on onClose. The items run
 * from clearing, through copying, to pinning, renaming and deleting.
 */
import { Copy, Eraser, Folder, Hash, Pencil, Pin, Trash2 } from 'lucide-react'
import type { TerminalSession } from '../../../../shared/records/workspaces'
import { useShortcutKeys } from '../../shortcuts/active-shortcuts'
import { Menu, MenuItem, MenuRule } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'

interface SessionContextMenuProps {
  at: MenuPoint
  session: TerminalSession
  /** The session's folder. */
  path: string
  onClear(): void
  /**
   * One callback serves three items; the label, 'name', 'path' or 'session ID', tells the host
   * which text it got.
   */
  onCopy(text: string, label: string): void
  /**
   * Carries no new value, so the host has to turn the present state around itself.
   */
  onTogglePin(): void
  onRename(): void
  onDelete(): void
  onClose(): void
}

/**
 * The name labels the menu for assistive technology and is also what Copy Name hands over.
 * Deleting is passed straight to the host without a question here.
 */
export function SessionContextMenu({ at, session, path, onCopy, ...props }: SessionContextMenuProps) {
  const { id, name, isPinned } = session
  // Looks up the keys by the name of the action, so the hints for clearing, renaming and deleting
  // follow the active shortcuts. Deleting goes by the name closeSession there.
  const keysOf = useShortcutKeys()
  return (
    <Menu kind="session" label={name} at={at} width={224} onClose={props.onClose}>
      <MenuItem
        icon={<Eraser size={14} />}
        title="Clear scrollback buffer"
        hint={keysOf('clearSession')}
        onChoose={props.onClear}
      >
        Clear Terminal
      </MenuItem>
      <MenuRule />
      <MenuItem icon={<Copy size={14} />} title={name} onChoose={() => onCopy(name, 'name')}>
        Copy Name
      </MenuItem>
      <MenuItem icon={<Folder size={14} />} title={path} onChoose={() => onCopy(path, 'path')}>
        Copy Path
      </MenuItem>
      <MenuItem
        icon={<Hash size={14} />}
        title={`${id} — the ID the AI Control API uses for this session`}
        onChoose={() => onCopy(id, 'session ID')}
      >
        Copy Session ID
      </MenuItem>
      <MenuRule />
      <MenuItem
        icon={<Pin size={14} color={isPinned ? 'var(--accent)' : undefined} />}
        title={
          isPinned
            ? 'Let it move with the recently viewed sessions again'
            : 'Keep it at the top of All sessions'
        }
        onChoose={props.onTogglePin}
      >
        {isPinned ? 'Unpin' : 'Pin to Top'}
      </MenuItem>
      <MenuItem icon={<Pencil size={14} />} hint={keysOf('renameSession')} onChoose={props.onRename}>
        Rename
      </MenuItem>
      <MenuItem danger icon={<Trash2 size={14} />} hint={keysOf('closeSession')} onChoose={props.onDelete}>
        Delete
      </MenuItem>
    </Menu>
  )
}
