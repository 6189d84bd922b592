/*
 * Draws the context menu of a workspace, from pinning and moving it to starting sessions in it.
 * The data comes in through props and the choices go out through callbacks, except for Manage
 * Templates, which opens the settings directly. Whole groups depend on the data: moving needs a
 * folder to exist, terminating needs a session, and the worktree items need their setting. Items
 * for paths and new sessions are shared with the worktree menu.
 */
import { CircleX, Copy, FolderInput, GitBranch, Pin, Repeat, Settings } from 'lucide-react'
import type { CustomTemplate, SidebarFolder, Workspace } from '../../../../shared/records/workspaces'
import { openSettings } from '../../settings/open-settings'
import { Menu, MenuItem, MenuRule, Submenu } from '../../ui/layers/menu'
import type { MenuPoint } from '../../ui/layers/menu-point'
import { NewTerminalItems } from './new-terminal-items'
import { PathItems, ReloadWorktrees } from './path-items'

interface WorkspaceContextMenuProps {
  at: MenuPoint
  workspace: Workspace
  templates: readonly CustomTemplate[]
  folders: readonly SidebarFolder[]
  /**
   * Governs two separate places, Reload Worktrees and New Worktree; both go when it is false.
   */
  showWorktrees: boolean
  onTogglePin(): void
  /**
   * Null takes the workspace out of its folder.
   */
  onMoveToFolder(folderId: string | null): void
  onCopy(text: string, label: string): void
  onReloadWorktrees(): Promise<void>
  onTerminateAll(): void
  /**
   * The item waits for this promise, as reloading the worktrees does, whereas terminating and
   * adding a session report back nothing to wait for.
   */
  onPromoteToLoop(): Promise<void>
  onAddSession(template: CustomTemplate): void
  onNewWorktree(): void
  onClose(): void
}

/**
 * Props stay in one object because most callbacks are passed on untouched; only what is read more
 * than once or needed for the layout is taken out.
 */
export function WorkspaceContextMenu(props: WorkspaceContextMenuProps) {
  const { at, workspace, folders, showWorktrees, onClose } = props
  const { name, path, isPinned, sessions } = workspace
  return (
    <Menu kind="workspace" label={name} at={at} width={176} onClose={onClose}>
      <MenuItem
        icon={<Pin size={14} color={isPinned ? 'var(--accent)' : undefined} />}
        onChoose={props.onTogglePin}
      >
        {isPinned ? 'Unpin' : 'Pin to Top'}
      </MenuItem>
      {folders.length > 0 && (
        <>
          <MenuRule />
          <MoveToFolder folders={folders} current={workspace.folderId} onMove={props.onMoveToFolder} />
        </>
      )}
      <MenuItem icon={<Copy size={14} />} title={name} onChoose={() => props.onCopy(name, 'name')}>
        Copy Name
      </MenuItem>
      <PathItems path={path} onCopy={props.onCopy} />
      {showWorktrees && <ReloadWorktrees onReload={props.onReloadWorktrees} />}
      {sessions.length > 0 && (
        <MenuItem
          danger
          icon={<CircleX size={14} />}
          title={`Terminate all ${sessions.length} terminal(s)`}
          onChoose={props.onTerminateAll}
        >
          Terminate All ({sessions.length})
        </MenuItem>
      )}
      <MenuRule />
      <MenuItem
        waits
        icon={<Repeat size={14} />}
        title="Add to the Loop Dashboard and open its tab"
        onChoose={props.onPromoteToLoop}
      >
        Promote to Loop
      </MenuItem>
      <MenuRule />
      <NewTerminalItems templates={props.templates} onPick={props.onAddSession} />
      <MenuRule />
      {showWorktrees && (
        <>
          <MenuItem icon={<GitBranch size={14} />} title="Create git worktree" onChoose={props.onNewWorktree}>
            New Worktree
          </MenuItem>
          <MenuRule />
        </>
      )}
      <MenuItem icon={<Settings size={14} />} onChoose={() => openSettings('templates')}>
        Manage Templates...
      </MenuItem>
    </Menu>
  )
}

interface MoveToFolderProps {
  folders: readonly SidebarFolder[]
  /**
   * Undefined for a workspace that is in no folder.
   */
  current: string | undefined
  onMove(folderId: string | null): void
}

/**
 * The menu draws this only when there is at least one folder, so the submenu has something in it:
 * that folder is either a place to move to or the one to be removed from.
 */
function MoveToFolder({ folders, current, onMove }: MoveToFolderProps) {
  // The present folder is no target. In folder A of A and B, the submenu has Remove from Folder, a
  // rule and B; in A as the only folder, just the removal without a rule; in no folder, A and B.
  const others = folders.filter(folder => folder.id !== current)
  return (
    <Submenu icon={<FolderInput size={14} />} label="Move to Folder">
      {current && <MenuItem onChoose={() => onMove(null)}>Remove from Folder</MenuItem>}
      {current && others.length > 0 && <MenuRule />}
      {others.map(folder => (
        <MenuItem key={folder.id} onChoose={() => onMove(folder.id)}>
          {folder.name}
        </MenuItem>
      ))}
    </Submenu>
  )
}
