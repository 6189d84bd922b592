import type { GitStatus } from '../../../../shared/source-control/status'

/** What git will say of files once it has staged them. */
export function withStaged(status: GitStatus, paths: readonly string[]): GitStatus {
  // Git refuses repositories within others.
  const moving = new Set(paths.filter(path => !path.endsWith('/')))
  const isStaying = (path: string) => !moving.has(path)
  const { modified, untracked, conflicted, deleted, created, staged } = status
  const known = [...modified, ...untracked, ...conflicted, ...deleted, ...created]
  return {
    ...status,
    staged: inOrder([...staged, ...known.filter(path => moving.has(path))]),
    created: inOrder([...created, ...untracked.filter(path => moving.has(path))]),
    modified: modified.filter(isStaying),
    untracked: untracked.filter(isStaying),
    conflicted: conflicted.filter(isStaying),
  }
}

/** The same once it has taken them back. */
export function withoutStaged(status: GitStatus, paths: readonly string[]): GitStatus {
  const moving = new Set(status.staged.filter(path => paths.includes(path)))
  const isStaying = (path: string) => !moving.has(path)
  const renames = status.renamed.filter(({ to }) => moving.has(to))
  const added = [...status.created.filter(path => moving.has(path)), ...renames.map(({ to }) => to)]
  const isKnown = (path: string) => !added.includes(path)
  const changed = [...moving].filter(path => isKnown(path) && !status.deleted.includes(path))
  return {
    ...status,
    staged: status.staged.filter(isStaying),
    created: status.created.filter(isStaying),
    renamed: status.renamed.filter(({ to }) => isStaying(to)),
    modified: inOrder([...status.modified.filter(isKnown), ...changed]),
    untracked: inOrder([...status.untracked, ...added]),
    deleted: inOrder([...status.deleted, ...renames.map(({ from }) => from)]),
  }
}

/** As git lists them, or they would move once more when it answers. */
const inOrder = (paths: readonly string[]) => [...new Set(paths)].sort()
