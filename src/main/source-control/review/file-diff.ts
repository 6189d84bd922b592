import type { Workspace } from '../../../shared/records/workspaces'
import type { DiffBase, FileDiff } from '../../../shared/source-control/review'
import { entriesOf, runGit, topFolder } from '../../git'
import { withOwnIndex } from '../own-index'
import { filePattern } from '../staging'
import { DIFF, listUntracked, resolveDiffRange } from './diff-range'
import { DiffReader } from './diff-reader'

/** What changed in one file. A renamed one is compared with what it was under its old name. */
export async function readFileDiff(
  workspace: Workspace,
  path: string,
  base: DiffBase,
  oldPath?: string,
): Promise<FileDiff> {
  const { path: folder } = workspace
  const { range } = await resolveDiffRange(workspace, base)
  const diff = await withOwnIndex(folder, async env => {
    const compare = async (names: string[]) => {
      const reader = new DiffReader()
      const args = [...DIFF, '--unified=3', '--find-renames', range, '--', ...names.map(filePattern)]
      await runGit(folder, args, { take: reader.take, env })
      return reader.end()
    }
    if (oldPath) return compare([oldPath, path])
    const alone = await compare([path])
    // Without its old name, a renamed file looks as if it were new.
    const isNew = alone.hunks[0]?.header.startsWith('@@ -0,0 ')
    const found = isNew && (await findOldPath(folder, range, path, env))
    return found ? compare([found, path]) : alone
  })
  // Git says nothing of a file that it doesn't know.
  const isUntracked =
    diff.hunks.length === 0 && !diff.binary && (await listUntracked(folder, filePattern(path))).includes(path)
  if (!isUntracked) return { path, status: 'modified', ...diff }
  return { path, status: 'added', ...(await readAdded(await topFolder(folder), path)) }
}

async function findOldPath(folder: string, range: string, path: string, env: NodeJS.ProcessEnv) {
  const list = ['--find-renames', '--diff-filter=R', '--name-status', '-z', range, '--']
  const entries = entriesOf(await runGit(folder, [...DIFF, ...list], { env }))
  // Each is a letter with a number, the old name and the new one.
  return entries.find((_, index) => index % 3 === 1 && entries[index + 1] === path)
}

/** A name alone could stand for git's standard input. */
async function readAdded(top: string, path: string) {
  const reader = new DiffReader()
  const compare = [...DIFF, '--no-index', '--unified=3', '--', '/dev/null', `./${path}`]
  await runGit(top, compare, { take: reader.take, found: 1 })
  return reader.end()
}
