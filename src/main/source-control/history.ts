import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Commit, ResetLoss } from '../../shared/source-control/status'
import { git, topFolder } from '../git'

const FIELDS = ['%H', '%s', '%an', '%aI']

/** The newest commits first. */
export async function readHistory(folder: string, limit: number): Promise<Commit[]> {
  if (!Number.isSafeInteger(limit) || limit < 0) throw new Error(`There are no ${limit} commits`)
  try {
    const format = ['--no-show-signature', '--no-color', '-z', `--format=${FIELDS.join('%x00')}`]
    const values = (await git(folder, 'log', `--max-count=${limit}`, ...format)).split('\0')
    return Array.from({ length: Math.floor(values.length / FIELDS.length) }, (_, index) => {
      const [hash = '', message = '', author = '', date = ''] = values.slice(index * FIELDS.length)
      return { hash, message, author, date }
    })
  } catch (error) {
    if (/does not have any commits yet/.test((error as Error).message)) return []
    throw error
  }
}

/** Counts what going back to a commit takes away at this moment. */
export async function readResetLoss(folder: string, commit: string): Promise<ResetLoss> {
  checkCommit(commit)
  const [top, head, commits, changed, missing] = await Promise.all([
    topFolder(folder),
    git(folder, 'rev-parse', 'HEAD'),
    git(folder, 'rev-list', '--count', `${commit}..HEAD`),
    git(folder, 'status', '--porcelain', '-z', '--no-renames', '--untracked-files=no'),
    // The commit brings these back, over whatever has their names now: an ignored file of secrets, perhaps.
    git(folder, 'diff', '--cached', '--name-only', '--no-renames', '--diff-filter=D', '-z', commit),
  ])
  const files = new Set(entriesOf(changed).map(entry => entry.slice(3)))
  for (const path of entriesOf(missing)) if (await isThere(join(top, path))) files.add(path)
  return { head: head.trim(), commits: Number(commits), files: files.size }
}

/** Goes back to a commit. `agreed` is what the person was told that this takes away. */
export async function reset(
  folder: string,
  commit: string,
  isHard: boolean,
  agreed: ResetLoss | undefined,
): Promise<void> {
  checkCommit(commit)
  if (agreed) {
    const { head, commits, files } = await readResetLoss(folder, commit)
    const isMore = head !== agreed.head || commits !== agreed.commits || (isHard && files > agreed.files)
    if (isMore) throw new Error('Something changed here in the meantime, so nothing was reset.')
  }
  await git(folder, 'reset', isHard ? '--hard' : '--soft', commit)
}

/** Anything else could be an option, or a name that means another commit by now. */
function checkCommit(commit: string): void {
  if (!/^[0-9a-f]{40,64}$/.test(commit)) throw new Error(`'${commit}' is no commit`)
}

const isThere = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  )

const entriesOf = (output: string) => output.split('\0').filter(Boolean)
