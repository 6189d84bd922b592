import type { SessionFolder } from '../../../shared/organisation/session-folders'
import type { CustomTemplate } from '../../../shared/records/workspaces'
import type { RemoteSessionRequest } from '../../../shared/remote/hosts'
import { handleAddSession } from '../model/edits/sessions'
import { sessionFolderActions } from '../model/session-folders'
import { closeDialog } from './sidebar-state'

/** Starts a session for the dialog that asked for it, and files it. Answers false when there is none. */
export async function createSession(
  folder: SessionFolder | undefined,
  notify: (text: string, isFailure: boolean) => void,
  workspaceId: string,
  { id, command, name: templateName }: CustomTemplate,
  name: string,
  remote?: RemoteSessionRequest,
): Promise<boolean> {
  const session = await handleAddSession(
    workspaceId,
    'regular',
    undefined,
    command,
    name || templateName,
    id,
    remote,
  )
  if (!session) return false
  // It is there, whatever becomes of its place: trying again would make a second one.
  closeDialog()
  if (folder && !(await sessionFolderActions.moveSession(session.id, folder.id))) {
    notify(`${session.name} is open, but not in ${folder.name}`, true)
  }
  return true
}
