/*
 * Merges between a worktree's branch and its parent's, in either direction. Both handlers find the
 * parent first, then the branch that the worktree's folder is on, and then ask the person. The two
 * lookups show their own alert when they fail, so the handlers just return on an empty result. The
 * shared `merge` calls git and turns its answer into one message or an offer to open the editor;
 * failed git calls are logged and shown, not passed on to the caller.
 */
import { findWorkspace } from '../../../shared/records/lists'
import type { Workspace } from '../../../shared/records/workspaces'
import { namedFiles } from '../../../shared/source-control/named-files'
import { getBranchInfo, reloadBranches } from '../model/branches'
import { showMessageBox } from '../model/message-box'
import { readModel } from '../model/model'
import { handleOpenInEditor } from '../open-outside'
import { askAboutLooseCommits } from './leave-branch'

/** Merges a worktree's branch into the one that it was made from, in the parent's folder. */
export async function handleMergeToMain(worktree: Workspace): Promise<void> {
  const parent = await findParent(worktree)
  // Without a parent git is not asked, so the person sees one alert and not two.
  const branch = parent && (await findBranch(worktree))
  if (!branch) return
  // A worktree with no recorded base goes into `main`.
  const { baseBranch: base = 'main' } = worktree
  const pressed = await showMessageBox({
    type: 'question',
    title: 'Merge Worktree',
    message: `Merge “${branch}” into “${base}”?\n\nThis will checkout “${base}” in the parent workspace and merge your changes.`,
    buttons: ['Cancel', 'Merge'],
    defaultId: 1,
    cancelId: 0,
  })
  // The answer is the index of the button: 1 is “Merge”, 0 is “Cancel”.
  if (pressed !== 1) return
  await merge('handleMergeToMain', parent, branch, {
    into: base,
    upToDate: 'The branch has no new commits to merge.',
    title: 'Merge Completed',
    message: 'Merge completed successfully!',
  })
  // Runs however the merge ended, since `merge` catches its own errors and the parent may have
  // been switched to another branch by then. A failed reload is only logged.
  await reloadBranches(parent.id).catch(logFailure('handleMergeToMain'))
}

/** Merges what the parent's folder is on into a worktree. */
export async function handlePullFromMain(worktree: Workspace): Promise<void> {
  const parent = await findParent(worktree)
  const branch = parent && (await findBranch(worktree))
  if (!branch) return
  // Must come before the name is read below, or an outdated branch could be offered and merged. If
  // it fails, the pull goes on with what is known.
  await reloadBranches(parent.id).catch(logFailure('handlePullFromMain'))
  const main = getBranchInfo(parent.id)?.current ?? 'main'
  if (!(await showConfirm('Pull from Main', `Pull changes from “${main}” into “${branch}”?`))) return
  // Leaves out `into`: the worktree's folder stays on its branch, so nothing is checked out and no
  // question about loose commits is needed.
  await merge('handlePullFromMain', worktree, main, {
    upToDate: 'No new changes from main branch.',
    title: 'Pull Completed',
    message: 'Successfully pulled changes from main!',
  })
}

/**
 * What differs between the two directions; `merge` does the rest alike for both.
 */
interface MergeDetails {
  /** Checked out first. */
  into?: string
  /**
   * Said when git succeeded but had nothing to merge; `title` and `message` are for a merge that
   * brought something in.
   */
  upToDate: string
  title: string
  message: string
}

/** Merges a branch in the target's folder, and says what came of it. */
async function merge(step: string, target: Workspace, branch: string, details: MergeDetails): Promise<void> {
  console.log(`[${step}] merging ${branch} in ${target.path}`)
  try {
    // A checkout can leave commits behind that are on no branch, so the person decides about them
    // before git is called. The decision goes along as the last argument.
    const left = details.into === undefined ? undefined : await askAboutLooseCommits(target)
    if (left === 'stay') return
    const answer = await window.api.gitMerge(target.path, branch, details.into, left)
    // A failed answer may come without data or with only one of the lists. The defaults make both
    // lists safe to measure below, and a success leaves them empty.
    const { conflicts = [], uncommittedChanges = [] } = answer.success ? {} : (answer.data ?? {})
    console.log(`[${step}] ended:`, answer.success ? 'merged' : answer.error)
    // The order counts: conflicts go before uncommitted changes, and the plain error text is shown
    // only when neither list has an entry.
    if (answer.success && answer.data.alreadyUpToDate) await showAlert('Already Up to Date', details.upToDate)
    else if (answer.success) await showAlert(details.title, details.message)
    else if (conflicts.length > 0) await offerEditor(target, conflicts)
    else if (uncommittedChanges.length > 0) await tellUncommitted(target, uncommittedChanges)
    else await showAlert('Merge Failed', `Merge failed: ${answer.error}`, 'error')
  } catch (error) {
    logFailure(step)(error)
    await showAlert('Merge Failed', `Merge failed: ${(error as Error).message}`, 'error')
  }
}

/** The branch that the worktree's folder is on now, which may be another than when it was made. */
async function findBranch({ name, path }: Workspace): Promise<string | null> {
  try {
    const branches = await window.api.gitListBranches(path)
    // The current name counts only if it is in the list of branches. With `cents` and `main` in
    // the list, a current `1a2b3c4` is refused, as a commit is no branch to merge from. A null
    // answer is told apart in the message below.
    if (branches?.all.includes(branches.current)) return branches.current
    const problem = branches ? 'is on no branch now, as during a rebase' : 'is no longer a git repository'
    await showAlert('Merge Failed', `Nothing was merged: the folder of “${name}” ${problem}.`, 'error')
  } catch (error) {
    logFailure('findBranch')(error)
    await showAlert('Merge Failed', `Merge failed: ${(error as Error).message}`, 'error')
  }
  // Reached only after an alert was shown, so callers need not say anything more.
  return null
}

/** Another folder than the one that the person has in mind may be meant. */
async function tellUncommitted({ path }: Workspace, files: readonly string[]): Promise<void> {
  await showMessageBox({
    type: 'error',
    title: 'Merge Failed',
    message: `Merge failed: You have uncommitted changes in ${path}.`,
    detail: `${namedFiles(files)}\n\nPlease commit or stash your changes first.`,
    buttons: ['OK'],
  })
}

/**
 * Puts each conflicting file on a line of its own. If the person declines, nothing more is done
 * here.
 */
async function offerEditor({ path }: Workspace, conflicts: readonly string[]): Promise<void> {
  const message = [
    'Merge conflict occurred:',
    ...conflicts,
    '',
    'Would you like to open the editor to resolve conflicts?',
  ].join('\n')
  if (await showConfirm('Merge Conflict', message)) handleOpenInEditor(path)
}

/**
 * Shows the alert itself when the parent is not in the model, for instance because it was removed.
 */
async function findParent({ parentWorkspaceId }: Workspace): Promise<Workspace | undefined> {
  const parent = findWorkspace(readModel().workspaces, parentWorkspaceId ?? null)
  if (!parent) await showAlert('Error', 'Parent workspace not found.', 'error')
  return parent
}

/**
 * Takes the step first and returns a handler that fits `catch`. The handler returns normally, so
 * the awaiting code carries on after it.
 */
const logFailure = (step: string) => (error: unknown) => console.error(`[${step}] failed:`, error)

async function showAlert(title: string, message: string, type: 'info' | 'error' = 'info'): Promise<void> {
  await showMessageBox({ type, title, message, buttons: ['OK'] })
}

/**
 * Gives true only for “OK”, at index 1.
 */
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
