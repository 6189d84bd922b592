/*
 * Derives from a git status what the panel shows beyond the raw lists: the unstaged files with
 * their count, and a kind for each staged file.
 */
import type { GitStatus } from '../../../../shared/source-control/status'

/** What the panel lists of a status beyond the lists that git gives. */
export function unstagedFiles({ staged, modified, untracked, deleted, created }: GitStatus) {
  const isStaged = new Set(staged)
  const unstaged = (paths: readonly string[]) => paths.filter(path => !isStaged.has(path))
  const lists = { deleted: unstaged(deleted), created: unstaged(created) }
  // Staged [a], modified [a, b] and untracked [c] give 2: a is left out as staged, b and c count.
  // Untracked files are counted without that check.
  const count = unstaged(modified).length + untracked.length + lists.deleted.length + lists.created.length
  return { ...lists, count }
}

export type ChangeKind = 'modified' | 'added' | 'deleted' | 'renamed'

/** What the next commit does with each staged file. */
export function stagedChanges({ staged, deleted, created, renamed }: GitStatus) {
  const isDeleted = new Set(deleted)
  const isCreated = new Set(created)
  // Keyed by the new name, since that is the one looked up among the staged paths.
  const names = new Map(renamed.map(({ from, to }) => [to, from]))
  return staged.map((path): { path: string; kind: ChangeKind; from?: string } => {
    // The order decides when a path is in several lists: deleted comes before added, and added
    // before renamed. Whatever is in none of them counts as modified.
    if (isDeleted.has(path)) return { path, kind: 'deleted' }
    if (isCreated.has(path)) return { path, kind: 'added' }
    const from = names.get(path)
    return from === undefined ? { path, kind: 'modified' } : { path, kind: 'renamed', from }
  })
}
