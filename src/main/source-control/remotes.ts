import { git } from '../git'
import { conflictedFiles } from './branches'
import { isMerging, readBranch } from './status'

/** Sends the branch's commits. A branch that has no upstream yet gets one. */
export async function push(folder: string): Promise<void> {
  const { head, upstream } = await readBranch(folder)
  if (head === null || upstream !== null) return void (await git(folder, 'push'))
  console.log(`[git-push] No upstream for '${head}', setting upstream to origin/${head}`)
  await pushNewBranch(folder, head)
}

/** By its full name: a tag may be called the same. */
export const pushNewBranch = (folder: string, branch: string) =>
  git(folder, 'push', '--set-upstream', 'origin', `refs/heads/${branch}`)

export async function pull(folder: string): Promise<void> {
  const before = await conflictedFiles(folder)
  try {
    await git(folder, 'pull')
  } catch (error) {
    const { length } = before.length > 0 ? [] : await conflictedFiles(folder)
    if (length === 0) throw error
    const files = length === 1 ? '1 file has conflicts.' : `${length} files have conflicts.`
    const message = (await isMerging(folder))
      ? `Merging stopped: ${files}`
      : `Rebasing stopped: ${files} Resolve and stage them, then run "git rebase --continue" in a terminal.`
    throw new Error(message, { cause: error })
  }
}
