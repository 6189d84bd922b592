import { entriesOf, git, runGit, topFolder } from '../git'
import { withOwnIndex } from './own-index'

/**
 * Names the changed files that git was told to overlook, as people have it who keep their own keys in them. `marks` are letters of
 * `git ls-files -v`: "h" for `assume-unchanged`, "S" for `skip-worktree`, "s" for both.
 */
export async function hiddenChanges(folder: string, marks: string): Promise<string[]> {
  const top = await topFolder(folder)
  const listed = entriesOf(await git(top, 'ls-files', '-v', '-z'))
  const marked = new Set(listed.filter(entry => marks.includes(entry[0]!)).map(entry => entry.slice(2)))
  if (marked.size === 0) return []
  return withOwnIndex(top, async env => {
    const input = [...marked].join('\0')
    for (const mark of ['assume-unchanged', 'skip-worktree']) {
      await runGit(top, ['update-index', `--no-${mark}`, '-z', '--stdin'], { env, input })
    }
    // Of a sparse checkout, most files aren't on the disk at all.
    const compare = ['-c', 'diff.relative=false', 'diff', '--name-only', '--diff-filter=d', '-z']
    return entriesOf(await runGit(top, compare, { env })).filter(path => marked.has(path))
  })
}
