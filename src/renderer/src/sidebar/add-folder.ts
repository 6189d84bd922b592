import { handleAddWorkspace } from '../model/edits/workspaces'
import { readModel } from '../model/model'
import { onScreenSessionIds } from '../model/on-screen'
import { handleSelect } from '../model/select-session'
import { focusSessionInput } from '../model/session-view/input-focus'
import { revealWorkspace } from './reveal-workspace'

/** One press too many must not ask for a second folder. */
let isChoosing = false

/** Adds a folder of the person's choice. With nothing on screen they get a terminal in it at once. */
export async function addFolder(): Promise<void> {
  if (isChoosing) return
  isChoosing = true
  const workspace = await handleAddWorkspace().finally(() => {
    isChoosing = false
  })
  revealWorkspace(workspace)
  const session = workspace?.sessions[0]
  if (!session || onScreenSessionIds(readModel()).length > 0) return
  handleSelect(workspace, session)
  focusSessionInput(session.id)
}
