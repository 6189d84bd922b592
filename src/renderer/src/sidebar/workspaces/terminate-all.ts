import { hasMemoWords } from '../../../../shared/memo'
import type { Workspace } from '../../../../shared/records/workspaces'
import { handleRemoveSession } from '../../model/ending/end-sessions'
import { endsPrograms } from '../../model/ending/ends-programs'
import { showMessageBox } from '../../model/message-box'

/**
 * Ends every session of a workspace, one after another; asks once when anything would be lost. Whoever cancels a question
 * about one of them keeps the rest.
 */
export async function terminateAll({ id, name, sessions }: Workspace): Promise<void> {
  const running = await Promise.all(sessions.map(endsPrograms))
  const memos = sessions.filter(hasMemoWords).length
  if ((running.includes(true) || memos > 0) && !(await isConfirmed(name, running.includes(true), memos)))
    return
  for (const session of sessions) {
    if (!(await handleRemoveSession(id, session.id, 'processes and memo'))) return
  }
}

async function isConfirmed(name: string, isAnyRunning: boolean, memos: number): Promise<boolean> {
  const pressed = await showMessageBox({
    type: 'question',
    title: 'Terminate All Terminals',
    message: `${isAnyRunning ? 'Some terminals have running processes. ' : ''}Are you sure you want to terminate all of “${name}”?`,
    ...(memos > 0 && { detail: `${memos === 1 ? '1 memo' : `${memos} memos`} will be deleted with them.` }),
    buttons: ['Cancel', 'OK'],
    defaultId: 0,
    cancelId: 0,
  })
  return pressed === 1
}
