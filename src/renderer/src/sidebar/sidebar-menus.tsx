/*
 * Draws the context menu for the row that was clicked and ties its entries to the actions behind
 * them. `SidebarMenus` picks a component by the menu's `kind`; that component looks the record up
 * again by `id`, so it works with the current record and shows nothing once that is gone. Most
 * entries start an edit in the model, while others only change the sidebar's state, to open a
 * dialog or a name field. The functions at the end do the work that takes several steps or has to
 * report a failure.
 */
import { useEffect } from 'react'
import { findSession, findWorkspace } from '../../../shared/records/lists'
import type { CustomTemplate, Workspace } from '../../../shared/records/workspaces'
import { reloadBranches, tryReloadBranches, useBranchInfo } from '../model/branches'
import { sortedWorkspaces } from '../model/display-order'
import { handleMoveWorkspaceToFolder, handleRemoveFolder } from '../model/edits/folders'
import { openTerminal } from '../model/edits/sessions'
import { handleReloadWorktrees, handleTogglePin } from '../model/edits/workspaces'
import { showFailure } from '../model/message-box'
import { useWindow } from '../model/model'
import { sessionFolderActions, useSessionFolders } from '../model/session-folders'
import { revealLoop } from '../model/tabs/loop-tab'
import { useListedWorkspaces, useSessionsOf } from '../session-parts/listing'
import { SessionContextMenu } from '../session-parts/menu/session-menu'
import { useNotices } from '../session-parts/notices'
import { showToast } from '../ui/notices/toast'
import { handleBranchCheckout } from './leave-branch'
import { BranchMenu } from './menus/branch-menu'
import { FolderContextMenu } from './menus/folder-menu'
import { WorkspaceContextMenu } from './menus/workspace-menu'
import { WorktreeContextMenu } from './menus/worktree-menu'
import { handleMergeToMain, handlePullFromMain } from './merge'
import { requestGoToFolder } from './reveal-session'
import { closeMenu, editName, type OpenMenu, openDialog } from './sidebar-state'
import { endFromList, useStoredView } from './sidebar-view'
import { openUp } from './workspaces/folded'
import { terminateAll } from './workspaces/terminate-all'

interface SidebarMenusProps {
  menu: OpenMenu
  templates: readonly CustomTemplate[]
}

/** What can be done with the row that was clicked. */
export function SidebarMenus({ menu, templates }: SidebarMenusProps) {
  // `closeMenu` compares objects, so it must get this very `menu`. A late close then leaves a
  // newer menu alone.
  const props = { menu, onClose: () => closeMenu(menu) }
  switch (menu.kind) {
    case 'session':
      return <SessionMenu {...props} />
    case 'folder':
      return <WorkspaceFolderMenu {...props} />
    case 'session-folder':
      return <SessionFolderMenu {...props} />
    // This group is no record that could be looked up, renamed or deleted. It offers a new session
    // with a null folder.
    case 'no-folder':
      return (
        <FolderContextMenu
          at={menu.at}
          label="No folder"
          onNewSession={() => openDialog({ kind: 'new-session', folderId: null })}
          onClose={props.onClose}
        />
      )
    case 'branch':
      return <WorkspaceBranchMenu {...props} />
    // Workspaces and worktrees both end up here; `WorkspaceMenu` tells them apart by `kind`.
    default:
      return <WorkspaceMenu {...props} templates={templates} />
  }
}

interface MenuProps {
  menu: OpenMenu
  onClose(): void
}

/**
 * Renaming passes the clicked row along, because a search may show the session twice and only one
 * row should get the field. Deleting goes through `endFromList`, which picks where the window
 * lands by the stored mode. Connecting a conversation has a handler only if the session has no
 * `cliSessionId` and isn't remote.
 */
function SessionMenu({ menu, onClose }: MenuProps) {
  const entry = findSession(useWindow(sortedWorkspaces), menu.id)
  const isInAll = useStoredView(view => view.mode === 'all')
  const listed = useSessionsOf(useListedWorkspaces())
  if (!entry) return null
  const { id, cliSessionId, remote } = entry.session
  // Going to the folder needs a row to go to: the mode must be that of all sessions, and the
  // session must be among those listed.
  const hasPlace = isInAll && listed.some(({ session }) => session.id === id)
  return (
    <SessionContextMenu
      at={menu.at}
      entry={entry}
      onGoToFolder={hasPlace ? () => requestGoToFolder(id) : undefined}
      onConnectConversation={
        cliSessionId || remote ? undefined : () => openDialog({ kind: 'connect-conversation', sessionId: id })
      }
      onRename={() => editName(id, menu.row)}
      onDelete={() => endFromList(entry.workspace.id, id)}
      onClose={onClose}
    />
  )
}

function WorkspaceFolderMenu({ menu: { id, at }, onClose }: MenuProps) {
  const folder = useWindow(({ folders }) => folders.find(folder => folder.id === id))
  if (!folder) return null
  return (
    <FolderContextMenu
      at={at}
      label={folder.name}
      onRename={() => editName(id)}
      onDelete={() => void handleRemoveFolder(id)}
      onClose={onClose}
    />
  )
}

/**
 * The ids come from the menu itself, as the list showed them when it was opened. Without any, the
 * count is 0.
 */
function SessionFolderMenu({ menu: { id, at, sessionIds: ids = [] }, onClose }: MenuProps) {
  const folder = useSessionFolders().find(folder => folder.id === id)
  const { copy } = useNotices()
  if (!folder) return null
  return (
    <FolderContextMenu
      at={at}
      label={folder.name}
      onNewSession={() => openDialog({ kind: 'new-session', folderId: id })}
      onRename={() => editName(id)}
      copies={{
        sessionCount: ids.length,
        onCopyName: () => copy(folder.name, 'folder name'),
        // One id per line. The second argument names what was copied: "1 session ID", but "0
        // session IDs" and "3 session IDs".
        onCopySessionIds: () =>
          copy(ids.join('\n'), `${ids.length} session ID${ids.length === 1 ? '' : 's'}`),
      }}
      onDelete={() => void sessionFolderActions.remove(id)}
      onClose={onClose}
    />
  )
}

function WorkspaceBranchMenu({ menu: { id, at }, onClose }: MenuProps) {
  const branches = useBranchInfo(id)
  const workspace = useWindow(({ workspaces }) => findWorkspace(workspaces, id))
  // Agents make branches and switch to them in the meantime.
  useEffect(() => void tryReloadBranches(id), [id])
  // There may be no branch information yet. The menu then appears once the reload above has
  // brought it.
  if (!branches || !workspace) return null
  // The catch turns a failed read into a line in the console, so the promise given to the menu
  // doesn't reject.
  const refresh = () =>
    reloadBranches(id).catch(error => console.error('[sidebar] the branches could not be read:', error))
  return (
    <BranchMenu
      at={at}
      branches={branches}
      onCheckout={branch => void handleBranchCheckout(workspace, branch)}
      onRefresh={refresh}
      onClose={onClose}
    />
  )
}

function WorkspaceMenu({ menu, templates, onClose }: MenuProps & Pick<SidebarMenusProps, 'templates'>) {
  const workspace = useWindow(model => findWorkspace(sortedWorkspaces(model), menu.id))
  const folders = useWindow(model => model.folders)
  // A setting that was never stored counts as on.
  const showWorktrees = useWindow(({ settings }) => settings.showWorktrees ?? true)
  const { copy } = useNotices()
  if (!workspace) return null
  // What both menus take. The worktree menu adds merging and pulling, the workspace menu adds
  // pins, folders, loops and new worktrees.
  const common = {
    at: menu.at,
    workspace,
    templates,
    onCopy: copy,
    onReloadWorktrees: reloadWorktrees,
    onClose,
  }
  if (menu.kind === 'worktree') {
    return (
      <WorktreeContextMenu
        {...common}
        onMergeToMain={() => void handleMergeToMain(workspace)}
        onPullFromMain={() => void handlePullFromMain(workspace)}
        onAddSession={template => addSession(workspace, template)}
      />
    )
  }
  return (
    <WorkspaceContextMenu
      {...common}
      folders={folders}
      showWorktrees={showWorktrees}
      onTogglePin={() => handleTogglePin(workspace.id)}
      onMoveToFolder={folderId => handleMoveWorkspaceToFolder(workspace.id, folderId)}
      onTerminateAll={() => void terminateAll(workspace)}
      onPromoteToLoop={() => promoteToLoop(workspace)}
      onAddSession={template => addSession(workspace, template)}
      onNewWorktree={() => openDialog({ kind: 'new-worktree', workspaceId: workspace.id })}
    />
  )
}

/** Leads the person to its terminal, where they begin the loop. */
async function promoteToLoop({ id }: Workspace): Promise<void> {
  // Both calls below report failure in their result, so each result has to be checked before its
  // data is used.
  const failed = (text: string) => showToast({ tone: 'failed', text })
  const promoted = await window.api.promoteToLoop(id)
  if (!promoted.success) return failed(promoted.error)
  // The answer holds a list of projects, so the one made from this workspace is found by its
  // source id.
  const project = promoted.data.projects.find(({ sourceWorkspaceId }) => sourceWorkspaceId === id)
  // It was removed meanwhile.
  if (!project) return
  // Success may come without data. Then there is no terminal to reveal, and no toast either.
  const opened = await window.api.openLoopTerminal(project.id)
  if (!opened.success) failed(opened.error)
  else if (opened.data) revealLoop(opened.data.terminalId)
}

/**
 * The handler rejects on failure. Catching it here puts the reason in a message box instead of
 * leaving an unhandled rejection.
 */
async function reloadWorktrees(): Promise<void> {
  try {
    await handleReloadWorktrees()
  } catch (error) {
    await showFailure('Reload Failed', error)
  }
}

/**
 * The workspace is unfolded first, so that the row of the new session isn't hidden in a folded
 * one.
 */
function addSession(workspace: Workspace, template?: CustomTemplate): void {
  openUp(workspace)
  void openTerminal(workspace.id, template)
}
