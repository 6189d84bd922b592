/*
 * Draws the context menu of a session for rows and pages alike. Clearing, copying and pinning are
 * done right here through the model and the notices, while renaming, deleting, going to the folder
 * and connecting a conversation are handed to the caller. What the caller leaves out decides which
 * items exist; the session's own facts decide which are disabled and what their titles say.
 */
import { Bot, Copy, Eraser, Folder, FolderInput, Hash, Link, Pencil, Pin, Trash2 } from 'lucide-react'
import { type SessionEntry, sessionFolder } from '../../../../shared/records/lists'
import type { RemoteTarget } from '../../../../shared/records/workspaces'
import { handleClearSession, handleToggleSessionPin } from '../../model/edits/sessions'
import { showsChat } from '../../model/session-view/input-focus'
import { useShortcutEntry, useShortcutHint } from '../../shortcuts/active-shortcuts'
import type { ShortcutAction } from '../../shortcuts/bindings'
import { Menu, MenuItem, MenuRule } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'
import { SessionLabelMenuItems } from '../labels/label-menu-items'
import { useNotices } from '../notices'
import { copyForAgent } from './copy-for-agent'

/**
 * The two optional callbacks double as switches: without one, its item isn't drawn at all, so a
 * caller should pass undefined rather than a function that does nothing.
 */
interface SessionContextMenuProps {
  at: MenuPoint
  entry: SessionEntry
  /** False on pages, where the same keys are about what the page shows. */
  showShortcuts?: boolean
  /** Missing where the session's place is in sight already. */
  onGoToFolder?(): void
  /** Missing for a session that has a conversation, or can't have one here. */
  onConnectConversation?(): void
  onRename(): void
  /**
   * Only reports the choice. Ending the session, and anything asked before that, is up to the
   * caller.
   */
  onDelete(): void
  onClose(): void
}

/** On the machine that the session runs on; null for a tmux session that was there before. */
const folderThere = ({ tmux, cwd = '~' }: RemoteTarget) => (tmux ? null : cwd)

/** What can be done with a session, wherever it is shown. */
export function SessionContextMenu({ at, entry, showShortcuts = true, ...props }: SessionContextMenuProps) {
  const { session, workspace } = entry
  const { id, name, isPinned, remote } = session
  // A remote session with the folder /srv gives /srv, one without a folder gives ~, and one
  // attached to tmux gives null, which disables Copy Path and puts the reason in its title. A
  // local session takes its folder from the entry.
  const path = remote ? folderThere(remote) : sessionFolder(entry)
  // The same function is passed on to copyForAgent, so its notice appears in the same place as
  // those of the other copy items.
  const { copy } = useNotices()
  const allEntries = useShortcutEntry()
  const withKeys = useShortcutHint()
  // The result is spread into the items for clear, rename and delete. An empty object adds nothing
  // to them, so callers that hide shortcuts need no second version of each item.
  const entryOf = (action: ShortcutAction) => (showShortcuts ? allEntries(action) : {})
  // Serves as the plain title when shortcuts are hidden, and as the text that withKeys adds to
  // when they are shown.
  const clearing = 'Clear scrollback buffer'
  // While the chat covers the terminal, clearing is disabled and the title says to turn to the
  // terminal first; this reason goes before the shortcut hint.
  const isBehindChat = showsChat(id)
  return (
    <Menu kind="session" label={name} at={at} width={240} onClose={props.onClose}>
      <MenuItem
        icon={<Eraser size={14} />}
        title={
          isBehindChat
            ? 'Its chat is shown: turn to the terminal first'
            : showShortcuts
              ? withKeys(clearing, 'clearSession', false)
              : clearing
        }
        {...entryOf('clearSession')}
        disabled={isBehindChat}
        onChoose={() => handleClearSession(id)}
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
      <MenuItem icon={<Copy size={14} />} title={name} onChoose={() => copy(name, 'name')}>
        Copy Name
      </MenuItem>
      <MenuItem
        icon={<Folder size={14} />}
        title={path ?? 'The folder of an attached tmux session isn’t known here'}
        disabled={path === null}
        onChoose={() => path && copy(path, 'path')}
      >
        Copy Path
      </MenuItem>
      <MenuItem
        icon={<Hash size={14} />}
        title={`${id} — the ID the AI Control API uses for this session`}
        onChoose={() => copy(id, 'session ID')}
      >
        Copy Session ID
      </MenuItem>
      <MenuItem
        icon={<Bot size={14} />}
        title="This session, its ID, its related sessions and how an agent reaches them — the Related list's Copy for agent"
        onChoose={() => void copyForAgent(session, copy)}
      >
        Copy for agent
      </MenuItem>
      {props.onConnectConversation && (
        <MenuItem icon={<Link size={14} />} onChoose={props.onConnectConversation}>
          Connect to agent conversation…
        </MenuItem>
      )}
      <MenuRule />
      <SessionLabelMenuItems session={session} />
      <MenuItem
        icon={<Pin size={14} color={isPinned ? 'var(--accent)' : undefined} />}
        title={
          isPinned
            ? 'Let it move with the recently viewed sessions again'
            : 'Keep it at the top of All sessions'
        }
        onChoose={() => void handleToggleSessionPin(workspace.id, id)}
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
