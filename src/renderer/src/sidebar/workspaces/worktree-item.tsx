/*
 * Draws one worktree: a heading row and, when unfolded, its sessions. It is the plainer sibling of
 * the workspace row, with no branch line, pin or reorder handle. It reads the same folded store
 * and the same settings, and its buttons and menu act on the worktree's own id and path.
 */
import { GitBranch } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { Workspace } from '../../../../shared/records/workspaces'
import { handleRemoveWorkspace } from '../../model/edits/workspaces'
import { useWindow } from '../../model/model'
import { handleOpenInEditor } from '../../open-outside'
import { GroupRow, RowAction } from '../../ui/rows/group-row'
import { NestedRows } from '../../ui/rows/row'
import { openMenu } from '../sidebar-state'
import { toggleExpanded, useIsExpanded } from './folded'
import { WorkspaceSessions } from './session-list'

/** A git worktree under the workspace that it was made from. */
export function WorktreeItem({ worktree }: { worktree: Workspace }) {
  const { id, name, path, sessions } = worktree
  // Worktrees and workspaces share one set of folded ids, so the worktree's id is all that is
  // needed here.
  const expanded = useIsExpanded(id)
  const fontSize = useWindow(model => model.settings.fontSize)
  // With the setting off, 0 is passed in place of the number.
  const showCount = useWindow(model => model.settings.showSessionCount)
  // Asks for the worktree menu, not the workspace one; the add button opens it as well.
  const showMenu = (event: MouseEvent) => openMenu(event, 'worktree', id)
  // An unfolded worktree without sessions shows its heading alone, with no empty nested block
  // under it.
  return (
    <div data-workspace-item={id}>
      <GroupRow
        name={name}
        kind="worktree"
        icon={<GitBranch size={14} />}
        title={path}
        fontSize={fontSize}
        count={showCount ? sessions.length : 0}
        expanded={expanded}
        onToggle={() => toggleExpanded(id)}
        onContextMenu={showMenu}
        actions={
          <>
            <RowAction kind="editor" title="Open in editor" onClick={() => handleOpenInEditor(path)} />
            <RowAction kind="add" title="New terminal and more" onClick={showMenu} />
            <RowAction kind="remove" title="Delete worktree" onClick={() => handleRemoveWorkspace(id)} />
          </>
        }
      />
      {expanded && sessions.length > 0 && (
        <NestedRows>
          <WorkspaceSessions workspace={worktree} />
        </NestedRows>
      )}
    </div>
  )
}
