import type { BranchList, LeftCommits, MergeAnswer } from '../../shared/source-control/branches'
import { askGit, entriesOf, type Git, git, isInWorkTree } from '../git'
import { type Checkout, checkBranchName, readCheckout, switchTo } from './checkout'
import { comingWithMerge, refuseToMergeOver, refuseToReplace } from './in-the-way'
import { settleLooseCommits } from './loose-commits'
import { onceUnlocked } from './staging'
import { isMerging } from './status'
import { LEAVING_SUBMODULES } from './submodules'

/** Null when the folder lies in no repository. */
export function listBranches(folder: string): Promise<BranchList | null> {
  return askGit(folder, async git => {
    if (!(await isInWorkTree(git))) return null
    const format = '%(refname)%00%(worktreepath)'
    const [current, refs] = await Promise.all([
      currentBranch(git),
      git('for-each-ref', `--format=${format}`, 'refs/heads', 'refs/remotes'),
    ])
    const listed = refs.split('\n').filter(Boolean)
    const branches = listed.map(line => {
      const [ref = '', worktree] = line.split('\0')
      return { name: ref.replace(/^refs\/(heads\/)?/, ''), isCheckedOut: Boolean(worktree) }
    })
    return {
      current,
      all: branches.map(({ name }) => name).filter(name => !/^remotes\/.+\/HEAD$/.test(name)),
      worktreeBranches: branches.filter(({ isCheckedOut }) => isCheckedOut).map(({ name }) => name),
    }
  })
}

async function currentBranch(git: Git): Promise<string> {
  const branch = (await git('branch', '--show-current')).trim()
  return branch || (await git('rev-parse', '--short', 'HEAD')).trim()
}

/**
 * Merges a branch into `into`, or into what the folder is on. Conflicts stay in the folder, to be resolved there; after any
 * other refusal it is on what it was on before.
 */
export async function mergeBranch(
  folder: string,
  branch: string,
  into?: string,
  left?: LeftCommits,
): Promise<MergeAnswer> {
  let returnTo: Checkout | null = null
  try {
    checkBranchName(branch)
    const uncommittedChanges = await changedFiles(folder)
    if (uncommittedChanges.length > 0) {
      return { ...uncommitted(uncommittedChanges), data: { merged: false, uncommittedChanges } }
    }
    const source = await unmistakable(folder, branch)
    const present = await readCheckout(folder)
    const isElsewhere = into !== undefined && into !== present.branch
    if (isElsewhere) checkBranchName(into)
    const look = async (target: string) =>
      refuseToReplace(folder, await comingWithMerge(folder, target, source))
    await look(isElsewhere ? await unmistakable(folder, into) : 'HEAD')
    if (isElsewhere) {
      await settleLooseCommits(folder, left)
      await switchTo(folder, { branch: into })
      returnTo = present
      // Meanwhile, an agent may have gone on there.
      await look('HEAD')
    }
    await refuseToMergeOver(folder, source)
    const head = () => git(folder, 'rev-parse', 'HEAD')
    const before = await head()
    await onceUnlocked(() => git(folder, ...LEAVING_SUBMODULES, 'merge', '--no-edit', source))
    return { success: true, data: { merged: true, alreadyUpToDate: (await head()) === before } }
  } catch (error) {
    console.error('Git merge error:', error)
    const conflicts = await conflictedFiles(folder)
    if (conflicts.length > 0) {
      const error = 'Merge conflict occurred'
      return { success: false, error, errorType: 'UNKNOWN_ERROR', data: { merged: false, conflicts } }
    }
    const { message } = error as Error
    const stays = returnTo && (await switchBack(folder, returnTo))
    const taken = returnTo ? message.replace(GO_ON, '').trim() : message
    const reason = stays ? `${message}\n\nThe project is still on “${into}”: ${stays}` : taken
    return { success: false, error: reason, errorType: 'UNKNOWN_ERROR' }
  }
}

/** What git says of a merge that a hook refused, though it was taken back. */
const GO_ON = /^.*use 'git commit' to complete the merge.*\n?/m

/** A tag may have the branch's name, and git would take the tag. What is no local branch stays as it is. */
async function unmistakable(folder: string, branch: string): Promise<string> {
  const ref = `refs/heads/${branch}`
  const listed = await git(folder, 'for-each-ref', '--format=%(refname) %(refname:short)', ref)
  const line = listed.split('\n').find(line => line.startsWith(`${ref} `))
  return line?.slice(ref.length + 1) ?? branch
}

export const abortMerge = (folder: string) =>
  onceUnlocked(() => git(folder, ...LEAVING_SUBMODULES, 'merge', '--abort'))

/** Answers why the folder could not return to what it was on, or null. */
async function switchBack(folder: string, before: Checkout): Promise<string | null> {
  try {
    // A merge that a hook refused is still there, and nothing else was before it.
    if (await isMerging(folder)) await abortMerge(folder)
    await switchTo(folder, before)
    return null
  } catch (error) {
    console.error('Git merge error: the folder could not go back:', error)
    return (error as Error).message
  }
}

function uncommitted(files: readonly string[]) {
  const error = [
    'Cannot merge: You have uncommitted changes.',
    '',
    'Modified files:',
    ...files,
    '',
    'Please commit or stash your changes first.',
  ].join('\n')
  return { success: false, error, errorType: 'UNKNOWN_ERROR' } as const
}

async function changedFiles(folder: string): Promise<string[]> {
  const entries = entriesOf(await git(folder, 'status', '--porcelain', '-z', '--no-renames'))
  return entries.map(entry => entry.slice(3))
}

export async function conflictedFiles(folder: string): Promise<string[]> {
  try {
    const compare = ['-c', 'diff.autoRefreshIndex=false', 'diff']
    return entriesOf(await git(folder, ...compare, '--name-only', '--diff-filter=U', '-z'))
  } catch {
    // The merge's own failure says more.
    return []
  }
}
