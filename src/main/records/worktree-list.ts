import { resolve } from 'node:path'

export interface ListedWorktree {
  path: string
  /** Null while no branch is checked out, as during a rebase. */
  branch: string | null
}

/** Reads the output of `git worktree list --porcelain`. */
export function parseWorktreeListPorcelain(output: string): ListedWorktree[] {
  return output.split(/\n\s*\n/).flatMap(entry => {
    const lines = entry.split('\n').map(line => line.trim())
    const textAfter = (prefix: string) =>
      lines.find(line => line.startsWith(prefix))?.slice(prefix.length) || null
    const path = textAfter('worktree ')
    return path ? [{ path: resolve(path), branch: textAfter('branch refs/heads/') }] : []
  })
}
