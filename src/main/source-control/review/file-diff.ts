import type { Workspace } from '../../../shared/records/workspaces'
import type { DiffBase, FileDiff } from '../../../shared/source-control/review'
import { GitFailure, runGit, topFolder } from '../../git'
import { filePattern } from '../staging'
import { DIFF, listUntracked, resolveDiffRange } from './diff-range'
import { DiffReader } from './diff-reader'
import { withOwnIndex } from './own-index'

/** What changed in one file. A renamed one is compared with what it was under its old name. */
export async function readFileDiff(
  workspace: Workspace,
  path: string,
  base: DiffBase,
  oldPath?: string,
): Promise<FileDiff> {
  const { path: folder } = workspace
  const { range } = await resolveDiffRange(workspace, base)
  const names = oldPath ? [oldPath, path] : [path]
  const reader = new DiffReader()
  const compare = [...DIFF, '--unified=3', '--find-renames', range, '--', ...names.map(filePattern)]
  await withOwnIndex(folder, env => runGit(folder, compare, { take: reader.take, env }))
  const diff = reader.end()
  // Git says nothing of a file that it doesn't know.
  const isUntracked =
    diff.hunks.length === 0 && !diff.binary && (await listUntracked(folder, filePattern(path))).includes(path)
  if (!isUntracked) return { path, status: 'modified', ...diff }
  return { path, status: 'added', ...(await readAdded(await topFolder(folder), path)) }
}

/** Git ends as if it had failed when there is a difference. A name alone could stand for its standard input. */
async function readAdded(top: string, path: string) {
  const reader = new DiffReader()
  const compare = [...DIFF, '--no-index', '--unified=3', '--', '/dev/null', `./${path}`]
  try {
    await runGit(top, compare, { take: reader.take })
  } catch (error) {
    if (!(error instanceof GitFailure) || error.status !== 1) throw error
  }
  return reader.end()
}
