import { FolderPlus } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import type { Workspace } from '../../../shared/records/workspaces'
import { Button } from '../ui/button'
import { ReorderList } from '../ui/reorder/reorder-list'
import { RowsHeading } from '../ui/row'
import { RowBoundary } from './row-boundary'
import styles from './sidebar.module.css'
import type { SidebarProps } from './sidebar-props'
import { FolderItem } from './workspaces/folder-item'
import type { WorkspaceGroups } from './workspaces/groups'
import type { WorkspaceItemProps } from './workspaces/workspace-item'

interface FoldersViewProps {
  sidebar: SidebarProps
  groups: WorkspaceGroups
  renderWorkspace(workspace: Workspace, options?: WorkspaceOptions): ReactNode
  renamingId: string | null
  onRenameEnd(): void
  onFolderMenu(event: MouseEvent, folderId: string): void
}

export type WorkspaceOptions = Pick<WorkspaceItemProps, 'isPinned' | 'isReorderable'>

/** Home, what is pinned, the folders, and the other workspaces. */
export function FoldersView({ sidebar, groups, renderWorkspace, renamingId, ...on }: FoldersViewProps) {
  const { home, pinned, inFolder, regular } = groups
  const { folders } = sidebar
  const isEmpty = pinned.length + regular.length + folders.length === 0
  return (
    <>
      {home && renderWorkspace(home)}
      {pinned.length > 0 && (
        <>
          <RowsHeading>Pinned</RowsHeading>
          {pinned.map(workspace => renderWorkspace(workspace, { isPinned: true }))}
        </>
      )}
      <ReorderList items={folders} onReorder={sidebar.onReorderFolders}>
        {folder => {
          const workspaces = inFolder(folder.id)
          const rename = (name: string | null) => {
            if (name !== null) sidebar.onRenameFolder(folder.id, name)
            on.onRenameEnd()
          }
          return (
            <RowBoundary of={folder}>
              <FolderItem
                folder={folder}
                fontSize={sidebar.fontSize}
                count={sidebar.showSessionCount ? workspaces.length : 0}
                onToggle={() => sidebar.onToggleFolderExpanded(folder.id)}
                onContextMenu={event => on.onFolderMenu(event, folder.id)}
                onRename={folder.id === renamingId ? rename : undefined}
              >
                {workspaces.map(workspace => renderWorkspace(workspace))}
              </FolderItem>
            </RowBoundary>
          )
        }}
      </ReorderList>
      <ReorderList items={regular} onReorder={sidebar.onReorderWorkspaces}>
        {workspace => renderWorkspace(workspace, { isReorderable: true })}
      </ReorderList>
      {isEmpty && <NoProjects onAdd={sidebar.onAddWorkspace} />}
    </>
  )
}

function NoProjects({ onAdd }: { onAdd(): void }) {
  return (
    <div className={styles.empty}>
      <p>Add a project folder to run terminals and agents in it.</p>
      <Button icon={<FolderPlus size={14} />} onClick={onAdd}>
        Add Folder…
      </Button>
    </div>
  )
}
