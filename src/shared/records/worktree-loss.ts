/** What deleting a worktree together with its branch destroys for good. */
export interface WorktreeLoss {
  uncommittedFiles: number
  /** Those that are on no other branch. */
  commits: number
}
