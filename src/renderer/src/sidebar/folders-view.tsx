/*
 * Draws the sidebar as a list of workspaces arranged by folder. The listed workspaces, the folders
 * and the worktree setting go through groupWorkspaces, and the groups it answers are drawn from
 * top to bottom: home, pinned, folders, the rest, then the playgrounds in a pane outside the list.
 * All workspace rows come from one helper, which hangs the worktrees under their workspace.
 * Folders and ungrouped workspaces are each reordered within their own list, through separate
 * handlers.
 */
import { FolderPlus } from 'lucide-react'
import { useMemo } from 'react'
import type { Workspace } from '../../../shared/records/workspaces'
import { handleReorderFolders, handleReorderWorkspaces } from '../model/edits/orders'
import { useWindow } from '../model/model'
import { useListedWorkspaces } from '../session-parts/listing'
import { Button } from '../ui/button'
import { ReorderList } from '../ui/rows/reorder-list'
import { RowsHeading } from '../ui/rows/row'
import { addFolder } from './add-folder'
import { PlaygroundPane } from './playground-pane'
import { RowBoundary } from './row-boundary'
import styles from './sidebar.module.css'
import { SidebarList } from './sidebar-list'
import { WaitingThreads } from './threads/threads-toggle'
import { SidebarToolbar } from './toolbar/toolbar'
import { FolderItem } from './workspaces/folder-item'
import { groupWorkspaces } from './workspaces/groups'
import { WorkspaceItem, type WorkspaceItemProps } from './workspaces/workspace-item'

type WorkspaceOptions = Pick<WorkspaceItemProps, 'isPinned' | 'isReorderable'>

/** Home, what is pinned, the folders, and the other workspaces; the playgrounds below. */
export function FoldersView() {
  const workspaces = useListedWorkspaces()
  const folders = useWindow(model => model.folders)
  // A setting without a value counts as on, here and in the two below; it takes an explicit false
  // to hide something.
  const showWorktrees = useWindow(({ settings }) => settings.showWorktrees ?? true)
  const showHomeWorkspace = useWindow(({ settings }) => settings.showHomeWorkspace ?? true)
  const showPlayground = useWindow(({ settings }) => settings.showPlayground ?? true)
  // Grouping runs again only when one of its three inputs is a new value, not on every render of
  // the sidebar.
  const { home, pinned, inFolder, regular, playgrounds, worktreesOf } = useMemo(
    () => groupWorkspaces(workspaces, folders, showWorktrees),
    [workspaces, folders, showWorktrees],
  )
  // The key sits on the boundary because that is the outermost element of a row in the mapped
  // lists. Without options a row is neither marked as pinned nor as reorderable, which is how
  // home, folder and playground rows are drawn.
  const renderWorkspace = (workspace: Workspace, options?: WorkspaceOptions) => (
    <RowBoundary key={workspace.id} of={workspace}>
      <WorkspaceItem workspace={workspace} worktrees={worktreesOf(workspace.id)} {...options} />
    </RowBoundary>
  )
  return (
    <>
      <SidebarToolbar>
        <WaitingThreads />
      </SidebarToolbar>
      <SidebarList>
        {home && showHomeWorkspace && renderWorkspace(home)}
        {pinned.length > 0 && (
          <>
            <RowsHeading>Pinned</RowsHeading>
            {pinned.map(workspace => renderWorkspace(workspace, { isPinned: true }))}
          </>
        )}
        <ReorderList items={folders} onReorder={handleReorderFolders}>
          {folder => {
            // Hides the outer list of the same name: from here on it means this folder's
            // workspaces, so the count and the rows agree.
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
        {pinned.length + regular.length + folders.length === 0 && <NoProjects />}
      </SidebarList>
      {showPlayground && (
        <PlaygroundPane isEmpty={playgrounds.length === 0}>
          {playgrounds.map(workspace => renderWorkspace(workspace))}
        </PlaygroundPane>
      )}
    </>
  )
}

/**
 * Stands in for the list when there is nothing pinned, no folder and no ungrouped workspace. Home
 * and playgrounds don't count, so it can appear right below the home row.
 */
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
