import { Folder, House, Pin } from 'lucide-react'
import type { MouseEvent } from 'react'
import type { Workspace } from '../../../../shared/records/workspaces'
import type { BranchInfo } from '../../model/branches'
import { BranchLine, GroupRow, RowAction } from '../../ui/group-row'
import { NestedRows } from '../../ui/row'
import { RowBoundary } from '../row-boundary'
import { type SessionListProps, WorkspaceSessions } from './session-list'
import styles from './workspace-item.module.css'
import { WorktreeItem } from './worktree-item'

/** What workspace and worktree rows have in common. */
export interface WorkspaceRowProps extends SessionListProps {
  showSessionCount?: boolean
  onToggleExpand(id: string): void
  onContextMenu(event: MouseEvent, id: string): void
  onRemoveWorkspace(id: string): void
  onOpenInEditor(path: string): void
  onReorderSessions(workspaceId: string, sessions: readonly Workspace['sessions'][number][]): void
}

export interface WorkspaceItemProps extends WorkspaceRowProps {
  workspace: Workspace
  childWorktrees: readonly Workspace[]
  expanded: boolean
  expandedSet: ReadonlySet<string>
  /** Missing for a folder outside git, and until it has been read. */
  branchInfo?: BranchInfo
  isPinned?: boolean
  /** The row stands in a list that can be put in order. */
  isReorderable?: boolean
  onBranchClick?(event: MouseEvent, workspace: Workspace): void
}

/** A workspace with its sessions and the worktrees made from it. */
export function WorkspaceItem(props: WorkspaceItemProps) {
  const { workspace, childWorktrees, expandedSet, branchInfo, onBranchClick, ...row } = props
  const { splitLayout, onDragStartSession, onDragEndSession, ...worktreeRow } = row
  const { id, name, path, sessions, isHome, isPlayground } = workspace
  const kind = isHome ? 'home' : isPlayground ? 'playground' : 'project'
  const count = [workspace, ...childWorktrees].reduce((sum, { sessions }) => sum + sessions.length, 0)

  return (
    <div data-workspace-item={id}>
      <GroupRow
        name={name}
        kind={kind}
        icon={isHome ? <House size={14} /> : <Folder size={14} />}
        title={path}
        fontSize={row.fontSize}
        count={row.showSessionCount ? count : 0}
        expanded={row.expanded}
        reorderTitle={row.isReorderable ? 'Drag to reorder workspace' : undefined}
        onToggle={() => row.onToggleExpand(id)}
        onContextMenu={event => row.onContextMenu(event, id)}
        marks={
          row.isPinned && (
            <span className={styles.pin} role="img" title="Pinned" aria-label="Pinned">
              <Pin size={11} />
            </span>
          )
        }
        below={
          branchInfo && (
            <BranchLine
              branch={branchInfo.current}
              onClick={onBranchClick && (event => onBranchClick(event, workspace))}
            />
          )
        }
        actions={
          <>
            {!isHome && (
              <RowAction kind="editor" title="Open in editor" onClick={() => row.onOpenInEditor(path)} />
            )}
            <RowAction
              kind="add"
              title="New terminal and more"
              onClick={event => row.onContextMenu(event, id)}
            />
            {!isHome && (
              <RowAction kind="remove" title="Delete workspace" onClick={() => row.onRemoveWorkspace(id)} />
            )}
          </>
        }
      />
      {row.expanded && (sessions.length > 0 || childWorktrees.length > 0) && (
        <NestedRows>
          {sessions.length > 0 && <WorkspaceSessions {...row} workspace={workspace} />}
          {childWorktrees.map(worktree => (
            <RowBoundary key={worktree.id} of={worktree}>
              <WorktreeItem {...worktreeRow} worktree={worktree} expanded={expandedSet.has(worktree.id)} />
            </RowBoundary>
          ))}
        </NestedRows>
      )}
    </div>
  )
}
