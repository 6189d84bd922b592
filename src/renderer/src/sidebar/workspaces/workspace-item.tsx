/*
 * Draws one workspace: its heading row and, when unfolded, its sessions followed by its worktrees.
 * The caller decides which worktrees belong under it. Folding goes through the shared folded
 * store, while the branch, the font size and the count setting are read from the window's model.
 * The heading's menus and buttons only pass on the workspace's id or path.
 */
import { Folder, House, Pin } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { Workspace } from '../../../../shared/records/workspaces'
import { useBranchInfo } from '../../model/branches'
import { handleRemoveWorkspace } from '../../model/edits/workspaces'
import { useWindow } from '../../model/model'
import { handleOpenInEditor } from '../../open-outside'
import { BranchLine, GroupRow, RowAction } from '../../ui/rows/group-row'
import { NestedRows } from '../../ui/rows/row'
import { RowBoundary } from '../row-boundary'
import { openMenu } from '../sidebar-state'
import { toggleExpanded, useIsExpanded } from './folded'
import { WorkspaceSessions } from './session-list'
import styles from './workspace-item.module.css'
import { WorktreeItem } from './worktree-item'

export interface WorkspaceItemProps {
  workspace: Workspace
  /** Those that are listed under it. */
  worktrees: readonly Workspace[]
  /**
   * Only adds the pin mark; where the row stands is up to the caller.
   */
  isPinned?: boolean
  /** The row stands in a list that can be put in order. */
  isReorderable?: boolean
}

/** A workspace with its sessions and the worktrees made from it. */
export function WorkspaceItem({ workspace, worktrees, isPinned, isReorderable }: WorkspaceItemProps) {
  const { id, name, path, sessions, isHome, isPlayground } = workspace
  // Home is tested first, so a workspace with both flags would count as home.
  const kind = isHome ? 'home' : isPlayground ? 'playground' : 'project'
  // The worktrees' sessions count too, so that a folded row still tells of all that is under it: 2
  // sessions of its own and worktrees with 1 and 3 make 6.
  const count = [workspace, ...worktrees].reduce((sum, { sessions }) => sum + sessions.length, 0)
  const expanded = useIsExpanded(id)
  // Stays undefined when there is no branch information for the workspace, and the line under the
  // name is then left out.
  const branch = useBranchInfo(id)?.current
  const fontSize = useWindow(model => model.settings.fontSize)
  const showCount = useWindow(model => model.settings.showSessionCount)
  // Shared by the right click and the add button, so both open the same menu.
  const showMenu = (event: MouseEvent) => openMenu(event, 'workspace', id)

  // The home workspace gets neither the editor button nor the delete button. The nested part is
  // drawn only when there is something to put in it, but a worktree without sessions is enough,
  // since its own row has to be seen.
  return (
    <div data-workspace-item={id}>
      <GroupRow
        name={name}
        kind={kind}
        icon={isHome ? <House size={14} /> : <Folder size={14} />}
        title={path}
        fontSize={fontSize}
        count={showCount ? count : 0}
        expanded={expanded}
        reorderTitle={isReorderable ? 'Drag to reorder workspace' : undefined}
        onToggle={() => toggleExpanded(id)}
        onContextMenu={showMenu}
        marks={
          isPinned && (
            <span className={styles.pin} role="img" title="Pinned" aria-label="Pinned">
              <Pin size={11} />
            </span>
          )
        }
        below={
          branch !== undefined && (
            <BranchLine branch={branch} onClick={event => openMenu(event, 'branch', id)} />
          )
        }
        actions={
          <>
            {!isHome && (
              <RowAction kind="editor" title="Open in editor" onClick={() => handleOpenInEditor(path)} />
            )}
            <RowAction kind="add" title="New terminal and more" onClick={showMenu} />
            {!isHome && (
              <RowAction kind="remove" title="Delete workspace" onClick={() => handleRemoveWorkspace(id)} />
            )}
          </>
        }
      />
      {expanded && (sessions.length > 0 || worktrees.length > 0) && (
        <NestedRows>
          {sessions.length > 0 && <WorkspaceSessions workspace={workspace} />}
          {worktrees.map(worktree => (
            <RowBoundary key={worktree.id} of={worktree}>
              <WorktreeItem worktree={worktree} />
            </RowBoundary>
          ))}
        </NestedRows>
      )}
    </div>
  )
}
