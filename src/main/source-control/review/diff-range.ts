import type { Workspace } from '../../../shared/records/workspaces'
import type { DiffBase } from '../../../shared/source-control/review'
import { entriesOf, git, runGit } from '../../git'

/** What the working tree is compared with, and how that is called. */
interface DiffRange {
  range: string
  label: string
}

export async function resolveDiffRange(workspace: Workspace, base: DiffBase): Promise<DiffRange> {
  const { path, baseBranch, branchName } = workspace
  if (base === 'base-branch' && baseBranch) {
    const commit = await git(path, 'merge-base', '--', baseBranch, 'HEAD').catch(() => '')
    if (commit.trim()) return { range: commit.trim(), label: `${baseBranch}...${branchName || 'HEAD'}` }
  }
  const head = await git(path, 'rev-parse', '--verify', '--quiet', 'HEAD').catch(() => '')
  return { range: head.trim() ? 'HEAD' : await emptyTree(path), label: 'uncommitted vs HEAD' }
}

/** Where nothing was committed yet, all is new. Its name depends on the kind of repository. */
const emptyTree = async (folder: string) =>
  (await runGit(folder, ['hash-object', '-t', 'tree', '--stdin'], { input: '' })).trim()

/** Compares so that the answer can be read whatever the person's own settings say, and names files from the top. */
export const DIFF = [
  ...['-c', 'diff.suppressBlankEmpty=false', '-c', 'diff.relative=false'],
  ...['diff', '--no-ext-diff', '--no-textconv', '--no-color', '--submodule=short'],
]

/** Files that git doesn't know and wasn't told to ignore, by their names from the top. */
export async function listUntracked(folder: string, pattern = ':(top)'): Promise<string[]> {
  try {
    const list = ['ls-files', '--others', '--exclude-standard', '--full-name', '-z', '--', pattern]
    return entriesOf(await git(folder, ...list))
  } catch (error) {
    console.error('[review] New files could not be listed:', error)
    return []
  }
}
