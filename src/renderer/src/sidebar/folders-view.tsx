import { FolderPlus } from 'lucide-react'
import type { Workspace } from '../../../shared/records/workspaces'
import { handleReorderFolders, handleReorderWorkspaces } from '../model/edits/orders'
import { useWindow } from '../model/model'
import { Button } from '../ui/button'
import { ReorderList } from '../ui/rows/reorder-list'
import { RowsHeading } from '../ui/rows/row'
import { addFolder } from './add-folder'
import { RowBoundary } from './row-boundary'
import styles from './sidebar.module.css'
import { FolderItem } from './workspaces/folder-item'
import type { WorkspaceGroups } from './workspaces/groups'
import { WorkspaceItem, type WorkspaceItemProps } from './workspaces/workspace-item'

/** Home, what is pinned, the folders, and the other workspaces. */
export function FoldersView({ groups }: { groups: WorkspaceGroups }) {
  const { home, pinned, inFolder, regular, worktreesOf } = groups
  const folders = useWindow(model => model.folders)
  const isEmpty = pinned.length + regular.length + folders.length === 0
  const renderWorkspace = (workspace: Workspace, options?: WorkspaceOptions) => (
    <RowBoundary key={workspace.id} of={workspace}>
      <WorkspaceItem workspace={workspace} worktrees={worktreesOf(workspace.id)} {...options} />
    </RowBoundary>
  )
  return (
    <>
      {home && renderWorkspace(home)}
      {pinned.length > 0 && (
        <>
          <RowsHeading>Pinned</RowsHeading>
          {pinned.map(workspace => renderWorkspace(workspace, { isPinned: true }))}
        </>
      )}
      <ReorderList items={folders} onReorder={handleReorderFolders}>
        {folder => {
          const workspaces = inFolder(folder.id)
          return (
            <RowBoundary of={folder}>
              <FolderItem folder={folder} count={workspaces.length}>
                {workspaces.map(workspace => renderWorkspace(workspace))}
              </FolderItem>
            </RowBoundary>
          )
        }}
      </ReorderList>
      <ReorderList items={regular} onReorder={handleReorderWorkspaces}>
        {workspace => renderWorkspace(workspace, { isReorderable: true })}
      </ReorderList>
      {isEmpty && <NoProjects />}
    </>
  )
}

type WorkspaceOptions = Pick<WorkspaceItemProps, 'isPinned' | 'isReorderable'>

function NoProjects() {
  return (
    <div className={styles.empty}>
      <p>Add a project folder to run terminals and agents in it.</p>
      <Button icon={<FolderPlus size={14} />} onClick={addFolder}>
        Add Folder…
      </Button>
    </div>
  )
}
