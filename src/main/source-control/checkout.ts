import type { LeftCommits } from '../../shared/source-control/branches'
import { git } from '../git'
import { inTheWayWords } from './in-the-way'
import { settleLooseCommits } from './loose-commits'
import { onceUnlocked } from './staging'
import { refuseToMoveSubmodules } from './submodules'

/** What a folder is on: a branch, or without one (`''`) a commit. */
export interface Checkout {
  branch: string
  commit?: string
}

export async function readCheckout(folder: string): Promise<Checkout> {
  const branch = (await git(folder, 'branch', '--show-current')).trim()
  return branch ? { branch } : { branch, commit: (await git(folder, 'rev-parse', 'HEAD')).trim() }
}

/** Git would take it for an option. */
export function checkBranchName(branch: string): void {
  if (branch.startsWith('-')) throw new Error(`'${branch}' is not a valid branch name`)
}

/** Goes to a branch. `left` is what the person said of commits that are on none. */
export async function checkOut(folder: string, branch: string, left?: LeftCommits): Promise<void> {
  checkBranchName(branch)
  await settleLooseCommits(folder, left)
  if (!branch.startsWith('remotes/')) return switchTo(folder, { branch })
  const commit = (await git(folder, 'rev-parse', '--verify', `${branch}^{commit}`)).trim()
  await switchTo(folder, { branch: '', commit })
}

/** Unlike a checkout, it refuses to leave a merge or a rebase behind, and to replace what git ignores. */
export async function switchTo(folder: string, target: Checkout): Promise<void> {
  const place = target.commit ? ['--detach', target.commit] : [target.branch]
  await refuseToMoveSubmodules(folder, '--cached', '-R', target.commit ?? `refs/heads/${target.branch}`)
  try {
    await onceUnlocked(() => git(folder, 'switch', '--no-overwrite-ignore', ...place))
  } catch (error) {
    const { branch, commit } = await readCheckout(folder)
    // A hook that fails afterwards takes nothing back.
    if (branch === target.branch && commit === target.commit) return
    const inTheWay = filesInTheWay((error as Error).message)
    throw inTheWay.length > 0 ? new Error(inTheWayWords(folder, inTheWay), { cause: error }) : error
  }
}

const IN_THE_WAY =
  /(?:untracked working tree files would be (?:overwritten|removed) by checkout|would lose untracked files in them):\n((?:\t.*\n)+)/g

const filesInTheWay = (refusal: string) =>
  Array.from(refusal.matchAll(IN_THE_WAY), ([, list]) => list!.slice(1).trimEnd().split('\n\t')).flat()
