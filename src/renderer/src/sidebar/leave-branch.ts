/*
 * Switches a workspace's folder to another branch without silently losing commits. The question
 * about loose commits comes first, its answer travels with the checkout, and the branch list is
 * reloaded once git is done. A failure on the way is logged and shown in a message box instead of
 * being thrown to the caller.
 */
import type { Workspace } from '../../../shared/records/workspaces'
import type { LeftCommits } from '../../../shared/source-control/branches'
import { reloadBranches } from '../model/branches'
import { showMessageBox } from '../model/message-box'

/** Takes a workspace's folder to another branch. */
export async function handleBranchCheckout(workspace: Workspace, branch: string): Promise<void> {
  const { id, path } = workspace
  try {
    const left = await askAboutLooseCommits(workspace)
    // Only 'stay' ends it here; undefined means there was nothing to ask, and the checkout goes
    // on.
    if (left === 'stay') return
    await window.api.gitCheckout(path, branch, left)
    await reloadBranches(id)
  } catch (error) {
    console.error(`[sidebar] ${branch} could not be checked out:`, error)
    await showMessageBox({
      type: 'error',
      title: 'Checkout Failed',
      message: 'Failed to checkout branch. Make sure you have no uncommitted changes.',
      detail: (error as Error).message,
      buttons: ['OK'],
    })
  }
}

/** Asks what becomes of commits that nothing leads to once the folder is on a branch; answers undefined when there are none. */
export async function askAboutLooseCommits({
  name,
  path,
}: Workspace): Promise<LeftCommits | undefined | 'stay'> {
  const loose = await window.api.gitLooseCommits(path)
  if (!loose) return undefined
  const { head, commits } = loose
  // The first seven characters of the commit name the branch: a head of 1234567890 gives
  // kept-1234567.
  const newBranch = `kept-${head.slice(0, 7)}`
  const [count, it] = commits === 1 ? ['1 commit that is', 'it'] : [`${commits} commits that are`, 'them']
  const pressed = await showMessageBox({
    type: 'question',
    title: 'Commits on No Branch',
    message: `“${name}” has ${count} on no branch. Once it switches, nothing leads to ${it} any more.`,
    detail: `Keeping ${it} makes the branch “${newBranch}”.`,
    buttons: ['Cancel', 'Leave Behind', 'Keep on New Branch'],
    defaultId: 2,
    cancelId: 0,
  })
  // The answer is the position of the pressed button: 0 cancels, 1 passes on the head alone, 2
  // adds the branch that keeps the commits.
  if (pressed === 0) return 'stay'
  return pressed === 2 ? { head, keptOn: newBranch } : { head }
}
