import type { Workspace } from '../../../../shared/records/workspaces'
import { handleRemoveSession } from '../../model/ending/end-sessions'
import { showMessageBox } from '../../model/message-box'

/** Ends every session of a workspace, one after another; asks once when anything runs in them. */
export async function terminateAll({ id, sessions }: Workspace): Promise<void> {
  const running = await Promise.all(sessions.map(session => window.api.hasRunningProcess(session.id)))
  if (running.includes(true) && !(await isConfirmed())) return
  for (const session of sessions) await handleRemoveSession(id, session.id, true)
}

async function isConfirmed(): Promise<boolean> {
  const pressed = await showMessageBox({
    type: 'question',
    title: 'Terminate All Terminals',
    message: 'Some terminals have running processes. Are you sure you want to terminate all?',
    buttons: ['Cancel', 'OK'],
    defaultId: 0,
    cancelId: 0,
  })
  return pressed === 1
}
