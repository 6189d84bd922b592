import { resolve } from 'node:path'
import { KnownFolders } from '../disk/known-folders'
import { type Git, isUnknownOption } from '../git'

export interface ListedWorktree {
  path: string
  /** Null while no branch is checked out, as during a rebase. */
  branch: string | null
  /** Its folder is gone, and git forgets it some day. */
  isPrunable?: true
  /** Why it is locked, possibly empty. */
  lock?: string
}

/** How git lists the worktree in a folder; undefined when it doesn't, or no longer. */
export async function listedAt(git: Git, path: string): Promise<ListedWorktree | undefined> {
  const listed = await listWorktrees(git)
  const folders = new KnownFolders()
  await folders.learn([path, ...listed.map(({ path }) => path)])
  return listed.find(worktree => folders.areSame(worktree.path, path))
}

export async function listWorktrees(git: Git): Promise<ListedWorktree[]> {
  const list = ['worktree', 'list', '--porcelain']
  try {
    return parseWorktreeListPorcelain(await git(...list, '-z'))
  } catch (error) {
    // Before 2.36, it can't tell a line break in a folder's name from the end of a line.
    if (!isUnknownOption(error)) throw error
    return parseWorktreeListPorcelain(await git(...list))
  }
}

export function parseWorktreeListPorcelain(output: string): ListedWorktree[] {
  const end = output.includes('\0') ? '\0' : '\n'
  return output.split(end + end).flatMap(entry => {
    const lines = entry.split(end)
    const textAfter = (prefix: string) =>
      lines.find(line => line.startsWith(prefix))?.slice(prefix.length) || null
    const path = textAfter('worktree ')
    const lock = lines.find(line => /^locked\b/.test(line))?.slice('locked '.length)
    const isPrunable = lines.some(line => /^prunable\b/.test(line))
    if (!path) return []
    return [
      {
        path: resolve(path),
        branch: textAfter('branch refs/heads/'),
        ...(isPrunable && { isPrunable }),
        ...(lock !== undefined && { lock }),
      },
    ]
  })
}
