import { Bot, Copy, Eraser, Folder, FolderInput, Hash, Link, Pencil, Pin, Trash2 } from 'lucide-react'
import type { SessionRole, TerminalSession } from '../../../../shared/records/workspaces'
import { useShortcutEntry, useShortcutHint } from '../../shortcuts/active-shortcuts'
import type { ShortcutAction } from '../../shortcuts/bindings'
import { Menu, MenuItem, MenuRule } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'
import { SessionLabelMenuItems } from '../labels/label-menu-items'

interface SessionContextMenuProps {
  at: MenuPoint
  session: TerminalSession
  /** The session's folder. */
  path: string
  /** False where the shortcuts act on another session. */
  showShortcuts?: boolean
  onClear(): void
  /** Missing where the session's place is in sight already. */
  onGoToFolder?(): void
  onCopy(text: string, label: string): void
  onCopyForAgent(): void
  /** Missing for a session that has a conversation, or can't have one here. */
  onConnectConversation?(): void
  onSetRole(role: SessionRole | null): void
  onEditLabels(): void
  onTogglePin(): void
  onRename(): void
  onDelete(): void
  onClose(): void
}

export function SessionContextMenu({
  at,
  session,
  path,
  showShortcuts = true,
  onCopy,
  ...props
}: SessionContextMenuProps) {
  const { id, name, isPinned } = session
  const allEntries = useShortcutEntry()
  const withKeys = useShortcutHint()
  const entryOf = (action: ShortcutAction) => (showShortcuts ? allEntries(action) : {})
  const clearing = 'Clear scrollback buffer'
  return (
    <Menu kind="session" label={name} at={at} width={240} onClose={props.onClose}>
      <MenuItem
        icon={<Eraser size={14} />}
        title={showShortcuts ? withKeys(clearing, 'clearSession', false) : clearing}
        {...entryOf('clearSession')}
        onChoose={props.onClear}
      >
        Clear Terminal
      </MenuItem>
      {props.onGoToFolder && (
        <MenuItem
          icon={<FolderInput size={14} />}
          title="Show this session in the Folders view, inside its workspace"
          onChoose={props.onGoToFolder}
        >
          Go to Folder
        </MenuItem>
      )}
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
      <MenuItem
        icon={<Bot size={14} />}
        title="This session, its ID, its related sessions and how an agent reaches them — the Related list's Copy for agent"
        onChoose={props.onCopyForAgent}
      >
        Copy for agent
      </MenuItem>
      {props.onConnectConversation && (
        <MenuItem icon={<Link size={14} />} onChoose={props.onConnectConversation}>
          Connect to agent conversation…
        </MenuItem>
      )}
      <MenuRule />
      <SessionLabelMenuItems
        session={session}
        onSetRole={props.onSetRole}
        onEditLabels={props.onEditLabels}
      />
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
      <MenuItem icon={<Pencil size={14} />} {...entryOf('renameSession')} onChoose={props.onRename}>
        Rename
      </MenuItem>
      <MenuItem danger icon={<Trash2 size={14} />} {...entryOf('closeSession')} onChoose={props.onDelete}>
        Delete
      </MenuItem>
    </Menu>
  )
}
