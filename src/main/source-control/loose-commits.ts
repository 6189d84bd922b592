import { resolve } from 'node:path'
import type { LeftCommits, LooseCommits } from '../../shared/source-control/branches'
import { exists } from '../disk/paths'
import { git } from '../git'
import { onceUnlocked } from './staging'

/** Null when leaving the folder's commit loses nothing: a branch, a remote or a tag holds it, too. */
export async function readLooseCommits(folder: string): Promise<LooseCommits | null> {
  const isOnBranch = (await git(folder, 'branch', '--show-current')) !== ''
  // Git refuses to leave a rebase, whose commits will be on the branch.
  if (isOnBranch || (await isRebasing(folder))) return null
  const loose = ['HEAD', '--not', '--branches', '--remotes', '--tags']
  const [head, ...older] = (await git(folder, 'rev-list', ...loose)).trim().split('\n')
  return head ? { head, commits: 1 + older.length } : null
}

async function isRebasing(folder: string): Promise<boolean> {
  const marks = await git(folder, 'rev-parse', '--git-path', 'rebase-merge', '--git-path', 'rebase-apply')
  const found = await Promise.all(
    marks
      .trimEnd()
      .split('\n')
      .map(mark => exists(resolve(folder, mark))),
  )
  return found.includes(true)
}

/** Fails unless the person was asked about all commits that would be left on no branch, and does with them as they said. */
export async function settleLooseCommits(folder: string, left?: LeftCommits): Promise<void> {
  const loose = await readLooseCommits(folder)
  if (!loose) return
  if (left?.head !== loose.head) {
    const them = loose.commits === 1 ? '1 commit is' : `${loose.commits} commits are`
    throw new Error(
      `No file was changed in ${folder}: ${them} on no branch, and nobody was asked about that.`,
    )
  }
  if (left.keptOn) await onceUnlocked(() => git(folder, 'branch', '--', left.keptOn!, loose.head))
}
