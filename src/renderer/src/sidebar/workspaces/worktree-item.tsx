import { GitBranch } from 'lucide-react'
import type { Workspace } from '../../../../shared/records/workspaces'
import { GroupRow, RowAction } from '../../ui/group-row'
import { NestedRows } from '../../ui/row'
import { WorkspaceSessions } from './session-list'
import type { WorkspaceRowProps } from './workspace-item'

interface WorktreeItemProps
  extends Omit<WorkspaceRowProps, 'splitLayout' | 'onDragStartSession' | 'onDragEndSession'> {
  worktree: Workspace
  expanded: boolean
}

/** A git worktree under the workspace that it was made from. */
export function WorktreeItem({ worktree, ...row }: WorktreeItemProps) {
  const { id, name, path, sessions } = worktree
  return (
    <div data-workspace-item={id}>
      <GroupRow
        name={name}
        kind="worktree"
        icon={<GitBranch size={14} />}
        title={path}
        fontSize={row.fontSize}
        count={row.showSessionCount ? sessions.length : 0}
        expanded={row.expanded}
        onToggle={() => row.onToggleExpand(id)}
        onContextMenu={event => row.onContextMenu(event, id)}
        actions={
          <>
            <RowAction kind="editor" title="Open in editor" onClick={() => row.onOpenInEditor(path)} />
            <RowAction
              kind="add"
              title="New terminal and more"
              onClick={event => row.onContextMenu(event, id)}
            />
            <RowAction kind="remove" title="Delete worktree" onClick={() => row.onRemoveWorkspace(id)} />
          </>
        }
      />
      {row.expanded && sessions.length > 0 && (
        <NestedRows>
          <WorkspaceSessions {...row} workspace={worktree} />
        </NestedRows>
      )}
    </div>
  )
}
