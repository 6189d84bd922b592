import { git } from '../git'
import { conflictedFiles } from './branches'
import { comingWith, comingWithMerge, comingWithRebase, refuseToReplace } from './in-the-way'
import { isMerging, readBranch } from './status'
import { LEAVING_SUBMODULES, refuseToMoveSubmodules, takesSubmodules } from './submodules'

/** Sends the branch's commits. A branch that has no upstream yet gets one. */
export async function push(folder: string): Promise<void> {
  const { head, upstream } = await readBranch(folder)
  if (head === null || upstream !== null) return void (await git(folder, 'push'))
  console.log(
    `[git-push] No upstream for '${head}', setting upstream to ${await newUpstream(folder)}/${head}`,
  )
  await pushNewBranch(folder, head)
}

export async function pushNewBranch(folder: string, branch: string): Promise<void> {
  // By its full name: a tag may be called the same.
  await git(folder, 'push', '--set-upstream', await newUpstream(folder), `refs/heads/${branch}`)
}

/** The remote for branches that have none yet. */
async function newUpstream(folder: string): Promise<string> {
  const remotes = (await git(folder, 'remote')).trim().split('\n')
  return (remotes.length === 1 && remotes[0]) || 'origin'
}

export async function pull(folder: string): Promise<void> {
  const before = await conflictedFiles(folder)
  try {
    await git(folder, 'fetch')
    await refuseToLose(folder)
    // A merge that can't begin goes back, and would reset all submodules with it.
    const pulling = (await takesSubmodules(folder)) ? ['pull', '--recurse-submodules'] : ['pull']
    await git(folder, ...LEAVING_SUBMODULES, ...pulling)
  } catch (error) {
    const { length } = before.length > 0 ? [] : await conflictedFiles(folder)
    if (length === 0) throw forPeople(error as Error)
    const files = length === 1 ? '1 file has conflicts.' : `${length} files have conflicts.`
    const message = (await isMerging(folder))
      ? `Merging stopped: ${files}`
      : `Rebasing stopped: ${files} Resolve and stage them, then run "git rebase --continue" in a terminal.`
    throw new Error(message, { cause: error })
  }
}

async function refuseToLose(folder: string): Promise<void> {
  const { head, hasCommits } = await readBranch(folder)
  const upstream = head && (await findUpstream(folder, head))
  // Git says itself what is missing.
  if (!upstream) return
  if (!hasCommits) return refuseToReplace(folder, await comingWith(folder, upstream))
  const coming = (await isRebased(folder, head))
    ? await comingWithRebase(folder, upstream)
    : await comingWithMerge(folder, 'HEAD', upstream)
  await refuseToReplace(folder, coming)
  await refuseToMoveSubmodules(folder, `HEAD...${upstream}`)
}

/** The commit to pull, if there is one. Where only some branches are fetched, the repository keeps no name for it. */
async function findUpstream(folder: string, branch: string): Promise<string | null> {
  if (!(await readSetting(folder, `branch.${branch}.merge`))) return null
  for (const name of ['@{upstream}', 'FETCH_HEAD']) {
    const commit = await git(folder, 'rev-parse', '--verify', '--quiet', `${name}^{commit}`).catch(() => '')
    if (commit) return commit.trim()
  }
  return null
}

async function isRebased(folder: string, branch: string): Promise<boolean> {
  const own = await readSetting(folder, `branch.${branch}.rebase`)
  return !/^(false|no|off|0|)$/i.test(own || (await readSetting(folder, 'pull.rebase')))
}

const readSetting = async (folder: string, key: string) =>
  (await git(folder, 'config', '--default=', '--get', key)).trim()

/** In place of hints for somebody at a terminal. */
const REFUSALS: readonly [RegExp, string][] = [
  [
    /divergent branches|Not possible to fast-forward/,
    'This branch and its upstream have both gone on. To bring them together, run "git pull --no-rebase" in a terminal, which merges them, or "git pull --rebase", which puts your commits on top.',
  ],
  [
    /no tracking information/,
    'This branch has no upstream yet, so there is nothing to pull. It gets one when it is pushed.',
  ],
  [
    /not currently on a branch/,
    'This folder is on no branch, as during a rebase, so there is nothing to pull into.',
  ],
  [/no such ref was fetched/, 'The branch that this one pulls from is no longer on the remote.'],
]

function forPeople(error: Error): Error {
  const [, words] = REFUSALS.find(([refusal]) => refusal.test(error.message)) ?? []
  return words ? new Error(words, { cause: error }) : error
}
