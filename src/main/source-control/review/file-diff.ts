import type { Workspace } from '../../../shared/records/workspaces'
import type { DiffBase, FileDiff } from '../../../shared/source-control/review'
import { GitFailure, readGit, topFolder } from '../../git'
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
  const top = await topFolder(workspace.path)
  const isUntracked = (await listUntracked(top, filePattern(path))).includes(path)
  const reader = new DiffReader()
  if (isUntracked) await readAdded(top, path, reader)
  else {
    const { range } = await resolveDiffRange(workspace, base)
    const names = oldPath ? [oldPath, path] : [path]
    const compare = [...DIFF, '--unified=3', '--find-renames', range, '--', ...names.map(filePattern)]
    await readGit(top, compare, reader.take)
  }
  return { path, status: isUntracked ? 'added' : 'modified', ...reader.end() }
}

/** Git ends as if it had failed when there is a difference. A name alone could stand for its standard input. */
async function readAdded(top: string, path: string, reader: DiffReader): Promise<void> {
  const compare = [...DIFF, '--no-index', '--unified=3', '--', '/dev/null', `./${path}`]
  try {
    await readGit(top, compare, reader.take)
  } catch (error) {
    if (!(error instanceof GitFailure) || error.status !== 1) throw error
  }
}
