/** What deleting a worktree together with its branch destroys for good. */
export interface WorktreeLoss {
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
