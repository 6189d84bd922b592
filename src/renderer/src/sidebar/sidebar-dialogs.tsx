/*
 * Draws the one dialog that the sidebar's state asks for and connects its buttons to the code that
 * does the work. The `kind` of the dialog picks the branch, and the other fields of that variant
 * carry what the dialog is about. Two kinds have a small component of their own, since they read
 * the window's model first. There is a single slot for dialogs: `openDialog` fills it, also from
 * here when a worktree was refused, and `closeDialog` empties it.
 */
import { sidebarWorkspaceOrder } from '../../../shared/organisation/sidebar-order'
import { findSession, findWorkspace } from '../../../shared/records/lists'
import type { CustomTemplate, Workspace } from '../../../shared/records/workspaces'
import { sortedWorkspaces } from '../model/display-order'
import { handleCreateFolder } from '../model/edits/folders'
import { handleAddWorktreeWorkspace } from '../model/edits/workspaces'
import { readModel, useWindow } from '../model/model'
import { viewedSessionId } from '../model/on-screen'
import { chooseSession } from '../model/select-session'
import { sessionFolderActions, useSessionFolders } from '../model/session-folders'
import { setSessionViewMode } from '../model/session-view/view-modes'
import { NewSessionDialog } from '../session-parts/new-session/new-session-dialog'
import { useNotices } from '../session-parts/notices'
import { openSettings } from '../settings/open-settings'
import { showHandoffNotice } from '../ui/notices/handoff-notice'
import { createSession } from './create-session'
import { BranchPromptModal } from './dialogs/branch-prompt-modal'
import { ConnectConversationDialog } from './dialogs/connect-conversation-dialog'
import { FolderPrompt } from './dialogs/folder-prompt'
import { revealWorkspace } from './reveal-workspace'
import { closeDialog, type OpenDialog, openDialog } from './sidebar-state'
import { openUp } from './workspaces/folded'

interface SidebarDialogsProps {
  dialog: OpenDialog
  templates: readonly CustomTemplate[]
}

/** The dialog that was asked for in the sidebar. */
export function SidebarDialogs({ dialog, templates }: SidebarDialogsProps) {
  switch (dialog.kind) {
    // Workspace folders and session folders share this prompt; `of` decides both the title and
    // which store creates the folder.
    case 'new-folder':
      return (
        <FolderPrompt
          title={dialog.of === 'sessions' ? 'New Session Folder' : 'New Folder'}
          onCreate={dialog.of === 'sessions' ? sessionFolderActions.create : handleCreateFolder}
          onClose={closeDialog}
        />
      )
    case 'new-worktree':
      return (
        <BranchPromptModal
          refused={dialog.branchName}
          problem={dialog.problem}
          onSubmit={branchName => addWorktree(dialog.workspaceId, branchName)}
          onCancel={closeDialog}
        />
      )
    case 'new-session':
      return <NewSession folderId={dialog.folderId} templates={templates} />
    case 'connect-conversation':
      return <ConnectConversation sessionId={dialog.sessionId} />
  }
}

/**
 * A string from the handler is the reason for a refusal, anything else is the workspace to reveal.
 * After a refusal the dialog opens again with the typed name and the reason, so nobody has to type
 * it twice.
 */
async function addWorktree(workspaceId: string, branchName: string): Promise<void> {
  // This comes before the wait: closing afterwards would also take away a dialog opened in the
  // meantime.
  closeDialog()
  const parent = findWorkspace(readModel().workspaces, workspaceId)
  if (parent) openUp(parent)
  const added = await handleAddWorktreeWorkspace(workspaceId, branchName)
  if (typeof added === 'string') openDialog({ kind: 'new-worktree', workspaceId, branchName, problem: added })
  else revealWorkspace(added)
}

interface NewSessionProps {
  folderId: string | null
  templates: readonly CustomTemplate[]
}

function NewSession({ folderId, templates }: NewSessionProps) {
  const workspaces = useOfferedWorkspaces()
  // The session on screen decides which project is preselected. If it has none among the
  // workspaces, the first one offered is taken, and with no workspaces at all the id is an empty
  // string.
  const viewedId = useWindow(viewedSessionId)
  // A null `folderId` matches no folder, so `folder` stays undefined and the note below leaves it
  // out. For a folder called Docs it reads "Opens it in the chosen project, filed in Docs."
  const folder = useSessionFolders().find(folder => folder.id === folderId)
  const { show } = useNotices()
  const place = folder ? `, filed in ${folder.name}` : ''
  return (
    <NewSessionDialog
      defaultWorkspaceId={(findSession(workspaces, viewedId)?.workspace ?? workspaces[0])?.id ?? ''}
      workspaces={workspaces}
      templates={templates}
      note={`Opens it in the chosen project${place}.`}
      onCreate={(...choices) => createSession(folder, show, ...choices)}
      onCancel={closeDialog}
      onAddHost={() => {
        // Opening the settings doesn't touch the sidebar's state, so without this the dialog would
        // stay open along with them.
        closeDialog()
        openSettings('remote-hosts')
      }}
    />
  )
}

/** As the sidebar shows them. */
function useOfferedWorkspaces(): readonly Workspace[] {
  const workspaces = useWindow(sortedWorkspaces)
  const folders = useWindow(model => model.folders)
  const settings = useWindow(model => model.settings)
  return sidebarWorkspaceOrder(workspaces, folders, settings)
}

function ConnectConversation({ sessionId }: { sessionId: string }) {
  const entry = findSession(
    useWindow(model => model.workspaces),
    sessionId,
  )
  // The session may end while its dialog is open.
  if (!entry) return null
  const showPrepared = () => {
    closeDialog()
    // The notice asks for Enter in the terminal, so the session has to show its terminal and be
    // the chosen one.
    setSessionViewMode(sessionId, 'terminal')
    chooseSession(entry.workspace.id, sessionId)
    showHandoffNotice(sessionId, 'Press Enter in the terminal to resume.')
  }
  return (
    <ConnectConversationDialog
      sessionId={sessionId}
      sessionName={entry.session.name}
      onClose={closeDialog}
      onResumePrepared={showPrepared}
    />
  )
}
