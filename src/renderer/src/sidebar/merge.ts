import { findWorkspace } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'
import { getBranchInfo, reloadBranches } from '../model/branches'
import { showMessageBox } from '../model/message-box'
import { readModel } from '../model/model'
import { handleOpenInEditor } from '../open-outside'

/** Merges a worktree's branch into the one that it was made from, in the parent's folder. */
export async function handleMergeToMain(worktree: Workspace): Promise<void> {
  const parent = await findParent(worktree)
  if (!parent) return
  const { branchName = '', baseBranch: base = 'main' } = worktree
  const pressed = await showMessageBox({
    type: 'question',
    title: 'Merge Worktree',
    message: `Merge "${branchName}" into "${base}"?\n\nThis will checkout "${base}" in the parent workspace and merge your changes.`,
    buttons: ['Cancel', 'Merge'],
    defaultId: 1,
    cancelId: 0,
  })
  if (pressed !== 1) return
  await merge('handleMergeToMain', parent, branchName, {
    before: () => window.api.gitCheckout(parent.path, base),
    upToDate: 'The branch has no new commits to merge.',
    title: 'Merge Completed',
    message: 'Merge completed successfully!',
  })
  await reloadBranches(parent.id).catch(logFailure('handleMergeToMain'))
}

/** Merges what the parent's folder is on into a worktree. */
export async function handlePullFromMain(worktree: Workspace): Promise<void> {
  const parent = await findParent(worktree)
  if (!parent) return
  const main = getBranchInfo(parent.id)?.current ?? 'main'
  const question = `Pull changes from "${main}" into "${worktree.branchName}"?`
  if (!(await showConfirm('Pull from Main', question))) return
  await merge('handlePullFromMain', worktree, main, {
    upToDate: 'No new changes from main branch.',
    title: 'Pull Completed',
    message: 'Successfully pulled changes from main!',
  })
}

interface MergeWords {
  before?(): Promise<unknown>
  upToDate: string
  title: string
  message: string
}

/** Merges a branch into what the target's folder is on, and says what came of it. */
async function merge(step: string, target: Workspace, branch: string, words: MergeWords): Promise<void> {
  console.log(`[${step}] merging ${branch} in ${target.path}`)
  try {
    await words.before?.()
    const answer = await window.api.gitMerge(target.path, branch)
    const conflicts = answer.success ? [] : (answer.data?.conflicts ?? [])
    console.log(`[${step}] ended:`, answer.success ? 'merged' : answer.error)
    if (answer.success && answer.data.alreadyUpToDate) await showAlert('Already Up to Date', words.upToDate)
    else if (answer.success) await showAlert(words.title, words.message)
    else if (conflicts.length > 0) await offerEditor(target, conflicts)
    else await showAlert('Merge Failed', `Merge failed: ${answer.error}`, 'error')
  } catch (error) {
    logFailure(step)(error)
    await showAlert('Merge Failed', `Merge failed: ${(error as Error).message}`, 'error')
  }
}

async function offerEditor({ path }: Workspace, conflicts: readonly string[]): Promise<void> {
  const message = [
    'Merge conflict occurred:',
    ...conflicts,
    '',
    'Would you like to open the editor to resolve conflicts?',
  ].join('\n')
  if (await showConfirm('Merge Conflict', message)) handleOpenInEditor(path)
}

async function findParent({ parentWorkspaceId }: Workspace): Promise<Workspace | undefined> {
  const parent = findWorkspace(readModel().workspaces, parentWorkspaceId ?? null)
  if (!parent) await showAlert('Error', 'Parent workspace not found.', 'error')
  return parent
}

const logFailure = (step: string) => (error: unknown) => console.error(`[${step}] failed:`, error)

async function showAlert(title: string, message: string, type: 'info' | 'error' = 'info'): Promise<void> {
  await showMessageBox({ type, title, message, buttons: ['OK'] })
}

async function showConfirm(title: string, message: string): Promise<boolean> {
  const buttons = ['Cancel', 'OK']
  const pressed = await showMessageBox({
    type: 'question',
    title,
    message,
    buttons,
    defaultId: 1,
    cancelId: 0,
  })
  return pressed === 1
}
