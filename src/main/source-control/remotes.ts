import { NO_BRANCH, type ReadPlace } from '../../shared/source-control/status'
import { git } from '../git'
import { putAwayFiles, readAutostashes } from './autostash'
import { conflictedFiles } from './branches'
import {
  comingWith,
  comingWithMerge,
  comingWithRebase,
  refuseToMergeOver,
  refuseToReplace,
} from './in-the-way'
import { isMerging, placeAsRead, readTracked } from './status'
import { LEAVING_SUBMODULES, refuseToMoveSubmodules, takesSubmodules } from './submodules'

/** Sends the commits of the branch that the folder is on. */
export async function push(folder: string, read?: ReadPlace | null): Promise<void> {
  const { branch, commit } = placeAsRead(await readTracked(folder), read)
  await pushBranch(folder, branch, commit)
}

const PLACES = ['push:remotename', 'push:remoteref', 'upstream:remotename', 'upstream:remoteref']

/** Sends a branch, no further than to a commit, where git's settings have it go. One that has no upstream of its own gets one. */
export async function pushBranch(folder: string, branch: string, commit = ''): Promise<void> {
  const own = `refs/heads/${branch}`
  const format = ['objectname', ...PLACES].map(field => `%(${field})`).join('%00')
  const holding = commit ? [`--contains=${commit}`] : []
  const found = await git(folder, 'for-each-ref', `--format=${format}`, ...holding, own)
  const [tip, pushed, mapped, upstream, pulled] = found.trimEnd().split('\0')
  if (!tip) throw new Error(branch === NO_BRANCH ? ON_NO_BRANCH : `“${branch}” lacks the commit to push.`)

  const remote = pushed && pushed !== '.' ? pushed : await newUpstream(folder)
  const how = await readSetting(folder, 'push.default')
  const isUpstreams = remote === upstream && /^(upstream|tracking)$/.test(how)
  const place = mapped || (isUpstreams && pulled) || own
  // As after `git switch -c topic origin/main`.
  const isAnothers = remote === upstream && place !== pulled && how !== 'current'
  const isNew = !mapped && (!pulled || upstream === '.' || isAnothers)
  if (isNew) console.log(`[git-push] No upstream for '${branch}', setting upstream to ${remote}/${branch}`)
  // By its full name: a tag may be called the same.
  const source = tip.startsWith(commit) ? own : commit
  try {
    await git(folder, 'push', ...(isNew ? ['--set-upstream'] : []), remote, `${source}:${place}`)
  } catch (error) {
    throw forPeople(error as Error)
  }
}

const ON_NO_BRANCH = 'This folder is on no branch, as during a rebase, so there is nothing to push.'

/** The remote for branches that have none yet. */
async function newUpstream(folder: string): Promise<string> {
  const remotes = (await git(folder, 'remote')).trim().split('\n')
  const remote = remotes.length === 1 ? remotes[0] : remotes.find(name => name === 'origin')
  if (remote) return remote
  throw new Error(
    'This repository has no remote called “origin”. Push once in a terminal, with "git push --set-upstream REMOTE BRANCH".',
  )
}

export async function pull(folder: string, read?: ReadPlace | null): Promise<void> {
  const [before, stashed] = await Promise.all([conflictedFiles(folder), readAutostashes(folder)])
  try {
    await git(folder, 'fetch')
    await takeIn(folder, read)
  } catch (error) {
    const { length } = before.length > 0 ? [] : await conflictedFiles(folder)
    if (length === 0) throw forPeople(error as Error)
    const files = length === 1 ? '1 file has conflicts.' : `${length} files have conflicts.`
    const message = (await isMerging(folder))
      ? `Merging stopped: ${files}`
      : `Rebasing stopped: ${files} Resolve and stage them, then run "git rebase --continue" in a terminal.`
    const isPutAway = (await putAwayFiles(folder)).length > 0
    const rest = isPutAway ? ' Your uncommitted changes come back when that is done.' : ''
    throw new Error(message + rest, { cause: error })
  }
  const isLeft = (await readAutostashes(folder)).some(stash => !stashed.includes(stash))
  if (isLeft) throw new Error(LEFT_IN_STASH)
}

const LEFT_IN_STASH =
  'Your uncommitted changes conflict with what was pulled. All of them are kept in git’s stash, as “autostash”.'

/** Does the rest of `git pull`, which itself would fetch once more, and bring what nobody has looked at. */
async function takeIn(folder: string, read?: ReadPlace | null): Promise<void> {
  const now = await readTracked(folder)
  placeAsRead(now, read)
  const { head, hasCommits } = now
  const upstream = head && (await findUpstream(folder, head))
  // Git says itself what is missing.
  if (!upstream) return void (await git(folder, 'pull'))
  const { name, commit } = upstream
  const rebasing = hasCommits ? await rebaseOptions(folder, head) : null
  const merged = () => (hasCommits ? comingWithMerge(folder, 'HEAD', commit) : comingWith(folder, commit))
  await refuseToReplace(folder, await (rebasing ? comingWithRebase(folder, commit) : merged()))
  if (hasCommits) await refuseToMoveSubmodules(folder, `HEAD...${commit}`)

  if (hasCommits && !rebasing) await refuseToMergeOver(folder, commit)

  // A step that can't begin goes back, and would reset all submodules with it.
  const run = (...step: string[]) => git(folder, ...LEAVING_SUBMODULES, ...step)
  const takesThem = await takesSubmodules(folder)
  if (!rebasing) {
    await run('pull', ...(takesThem ? ['--recurse-submodules'] : []), '.', name ?? commit)
    return
  }
  // Where none is named, git also leaves out what the upstream itself has dropped.
  await run('rebase', ...rebasing, ...(name ? [] : [commit]))
  if (takesThem) await run('submodule', 'update', '--recursive', '--rebase')
}

/** The commit to pull, if there is one. Where only some branches are fetched, the repository keeps no name for it. */
async function findUpstream(
  folder: string,
  branch: string,
): Promise<{ name: string | null; commit: string } | null> {
  if (!(await readSetting(folder, `branch.${branch}.merge`))) return null
  const parse = async (...what: string[]) =>
    (await git(folder, 'rev-parse', '--verify', '--quiet', ...what).catch(() => '')).trim()
  const named = await parse('@{upstream}^{commit}')
  if (named) return { name: await parse('--symbolic-full-name', '@{upstream}'), commit: named }
  const commit = await parse('FETCH_HEAD^{commit}')
  return commit ? { name: null, commit } : null
}

/** Null where the branch is merged with its upstream. */
async function rebaseOptions(folder: string, branch: string): Promise<string[] | null> {
  const own = await readSetting(folder, `branch.${branch}.rebase`)
  const how = own || (await readSetting(folder, 'pull.rebase'))
  if (/^(false|no|off|0|)$/i.test(how)) return null
  return /^(merges|m)$/.test(how) ? ['--rebase-merges'] : []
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
  [
    /\[rejected\].*\((?:fetch first|non-fast-forward)\)/,
    'The remote has commits that this branch lacks. Pull first, then push again.',
  ],
  [
    /could not read (?:Username|Password)|Authentication failed|Permission denied \(publickey/,
    'The remote did not let git in: a password is missing, for which git can only ask in a terminal. Push or pull there, or have git remember it.',
  ],
  [/no such ref was fetched/, 'The branch that this one pulls from is no longer on the remote.'],
]

function forPeople(error: Error): Error {
  const [, words] = REFUSALS.find(([refusal]) => refusal.test(error.message)) ?? []
  return words ? new Error(words, { cause: error }) : error
}
