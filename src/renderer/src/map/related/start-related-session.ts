import type { CustomTemplate } from '../../../../shared/records/workspaces'
import { handleAddSession } from '../../model/edits/sessions'
import { showToast } from '../../ui/notices/toast'

/** Starts a session and puts it under another one. Answers false when there is none. */
export async function startRelatedSession(
  ownerId: string,
  workspaceId: string,
  { id, command, name: templateName }: CustomTemplate,
  name: string,
): Promise<boolean> {
  const session = await handleAddSession(
    workspaceId,
    'regular',
    undefined,
    command,
    name || templateName,
    id,
    undefined,
    true,
  )
  if (!session) return false
  // It is there, whatever becomes of its place: trying again would make a second one.
  const isListed = await window.api.addSessionRelation(ownerId, session.id).catch(error => {
    console.error('[map] a new session could not be related:', error)
    return false
  })
  if (!isListed) showToast({ tone: 'failed', text: `${session.name} is open, but could not be listed here` })
  return true
}
