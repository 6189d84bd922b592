import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { entriesOf, git } from '../git'

/** Where git notes what it has put away to merge or rebase. Nothing else holds these changes until that has ended. */
const NOTES = ['rebase-merge/autostash', 'rebase-apply/autostash', 'MERGE_AUTOSTASH']

/** The files whose uncommitted changes come back when a merge or a rebase has ended. */
export async function putAwayFiles(folder: string): Promise<string[]> {
  const paths = await git(folder, 'rev-parse', ...NOTES.flatMap(note => ['--git-path', note]))
  const notes = paths.trimEnd().split('\n')
  const files = notes.map(async note => {
    const stash = (await readFile(resolve(folder, note), 'utf8').catch(() => '')).trim()
    const compare = ['diff-tree', '-r', '--name-only', '--no-renames', '-z']
    return stash ? entriesOf(await git(folder, ...compare, `${stash}^`, stash)) : []
  })
  return (await Promise.all(files)).flat()
}

/** What git has put away in the stash for good, since it didn't fit any more. All worktrees share that with each other. */
export async function readAutostashes(folder: string): Promise<string[]> {
  const entries = (await git(folder, 'stash', 'list', '--format=%H %gs')).split('\n')
  return entries.filter(entry => entry.endsWith(' autostash'))
}
