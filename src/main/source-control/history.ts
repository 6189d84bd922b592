import type { Commit, ReadPlace, ResetLoss } from '../../shared/source-control/status'
import { entriesOf, git } from '../git'
import { hiddenChanges } from './hidden-changes'
import { comingWith, findInTheWay } from './in-the-way'
import { placeAsRead, readTracked } from './status'
import { LEAVING_SUBMODULES } from './submodules'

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

const STATUS = ['status', '--porcelain', '-z', '--no-renames']

/** Counts what going back to a commit takes away at this moment. */
export async function readResetLoss(folder: string, commit: string, read?: ReadPlace): Promise<ResetLoss> {
  checkCommit(commit)
  const [place, commits, changed, hidden, replaced] = await Promise.all([
    readTracked(folder).then(now => placeAsRead(now, read)),
    git(folder, 'rev-list', '--count', `${commit}..HEAD`),
    // The submodules stay as they are.
    git(folder, ...STATUS, '--untracked-files=no', '--ignore-submodules=all'),
    // Git itself spares those with the other mark.
    hiddenChanges(folder, 'h'),
    comingWith(folder, commit).then(coming => findInTheWay(folder, coming)),
  ])
  const files = new Set([...entriesOf(changed).map(entry => entry.slice(3)), ...hidden, ...replaced])
  return { ...place, commits: Number(commits), files: files.size }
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
    const { commits, files } = await readResetLoss(folder, commit, agreed)
    const isMore = commits !== agreed.commits || (isHard && files > agreed.files)
    if (isMore) throw new Error('Something changed here in the meantime, so nothing was reset.')
  }
  await git(folder, ...LEAVING_SUBMODULES, 'reset', isHard ? '--hard' : '--soft', commit)
}

/** Anything else could be an option, or a name that means another commit by now. */
function checkCommit(commit: string): void {
  if (!/^[0-9a-f]{40,64}$/.test(commit)) throw new Error(`'${commit}' is no commit`)
}
