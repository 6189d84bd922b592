import { handleAddWorkspace } from './edits/workspaces'
import { readModel } from './model/model'
import { onScreenSessionIds } from './model/on-screen'
import { revealWorkspace } from './reveal-workspace'
import { handleSelect } from './select-session'
import { focusTerminalInput } from './session-view/input-focus'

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
  focusTerminalInput(session.id)
}
