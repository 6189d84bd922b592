import { join } from 'node:path'
import { namedFiles } from '../../shared/source-control/named-files'
import { entriesOf, git, topFolder } from '../git'
import { comingWith, RAW, readRaw, refuseToReplace } from './in-the-way'
import { filePattern } from './staging'

/**
 * People can have git take submodules along (`submodule.recurse`). There it throws away what it keeps in the repository around
 * them: changes, new files and commits.
 */

/** For steps that go back, also by themselves when they fail: the submodules stay as they are. */
export const LEAVING_SUBMODULES = ['-c', 'submodule.recurse=false']

/** Whether the person wants them taken along. */
export async function takesSubmodules(folder: string): Promise<boolean> {
  const read = ['config', '--type=bool', '--default=false', '--get', 'submodule.recurse']
  return (await git(folder, ...read)).trim() === 'true'
}

/** Fails when git would take submodules along that have changes. `step` has `git diff` tell what the step brings. */
export async function refuseToMoveSubmodules(folder: string, ...step: string[]): Promise<void> {
  if (!(await takesSubmodules(folder))) return
  const top = await topFolder(folder)
  const moved = readRaw(await git(top, 'diff', ...RAW, ...step, '--')).filter(change => change.wasSubmodule)
  if (moved.length === 0) return
  const status = ['status', '--porcelain', '-z', '--no-renames', '--ignore-submodules=none', '--']
  const changed = entriesOf(await git(top, ...status, ...moved.map(({ path }) => filePattern(path))))
  if (changed.length > 0) {
    const names = namedFiles(changed.map(entry => entry.slice(3)))
    throw new Error(
      `No file was changed in ${folder}, because these submodules would lose what is new in them:\n\n${names}\n\nCommit that in the submodule and here, or stash it first.`,
    )
  }
  for (const { path, commit } of moved) {
    const submodule = join(top, path)
    if (await hasCommit(submodule, commit)) {
      await refuseToReplace(submodule, await comingWith(submodule, commit))
    }
  }
}

/** False also where the submodule goes or isn't checked out. */
const hasCommit = (submodule: string, commit: string) =>
  git(submodule, 'cat-file', '-e', `${commit}^{commit}`).then(
    () => true,
    () => false,
  )
