/** What deleting a worktree together with its branch destroys for good. */
export interface WorktreeLoss {
  /** Why somebody has locked it, possibly empty. Until they unlock it, it can't be deleted. */
  lock: string | null
  /** Who works in it, besides its own sessions. */
  workers: string[]
  /** Other worktrees and projects in its folder. While there are any, it can't be deleted. */
  others: string[]
  /** Those of submodules, too. */
  uncommittedFiles: number
  /** Those that are on no other branch. */
  commits: number
  /** Commits of submodules, and of other repositories in the folder, that are on no remote. */
  unpushedCommits: number
  /** Files and folders that git ignores, without installed packages. */
  ignored: string[]
}
