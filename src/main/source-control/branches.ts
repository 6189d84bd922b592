import type { BranchList, MergeAnswer } from '../../shared/source-control/branches'
import { askGit, type Git, git, isInWorkTree } from '../git'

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

/** Git would take it for an option. */
export function checkBranchName(branch: string): void {
  if (branch.startsWith('-')) throw new Error(`'${branch}' is not a valid branch name`)
}

/** Merges a branch into the one that the folder is on. Conflicts stay in the folder, to be resolved there. */
export async function mergeBranch(folder: string, branch: string): Promise<MergeAnswer> {
  try {
    checkBranchName(branch)
    const uncommittedChanges = await changedFiles(folder)
    if (uncommittedChanges.length > 0) {
      return { ...uncommitted(uncommittedChanges), data: { merged: false, uncommittedChanges } }
    }
    const head = () => git(folder, 'rev-parse', 'HEAD')
    const before = await head()
    await git(folder, 'merge', '--no-edit', branch)
    return { success: true, data: { merged: true, alreadyUpToDate: (await head()) === before } }
  } catch (error) {
    console.error('Git merge error:', error)
    const conflicts = await conflictedFiles(folder)
    if (conflicts.length > 0) {
      return { success: false, error: 'Merge conflict occurred', data: { merged: false, conflicts } }
    }
    return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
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
  const entries = (await git(folder, 'status', '--porcelain', '-z', '--no-renames')).split('\0')
  return entries.filter(Boolean).map(entry => entry.slice(3))
}

async function conflictedFiles(folder: string): Promise<string[]> {
  try {
    return (await git(folder, 'diff', '--name-only', '--diff-filter=U', '-z')).split('\0').filter(Boolean)
  } catch {
    // The merge's own failure says more.
    return []
  }
}
