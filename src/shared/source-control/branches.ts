/** The branches of a repository, as one of its folders sees them. */
export interface BranchList {
  /** What the folder is on: a branch, or the beginning of a commit's name. */
  current: string
  /** Local branches, then those of remotes, whose names begin with "remotes/". */
  all: string[]
  /** Local branches that are checked out in any of the repository's worktrees. */
  worktreeBranches: string[]
}

export type MergeAnswer =
  | { success: true; data: { merged: true; alreadyUpToDate: boolean } }
  | {
      success: false
      /** For the person. */
      error: string
      errorType?: 'UNKNOWN_ERROR'
      data?: {
        merged: false
        /** Files that both sides changed. */
        conflicts?: string[]
        /** Files that would have to be committed first. */
        uncommittedChanges?: string[]
      }
    }

/** Commits of a folder that is on no branch, which no branch, remote or tag holds. Nothing leads to them once it goes elsewhere. */
export interface LooseCommits {
  /** The newest of them. */
  head: string
  commits: number
}

/** What the person wants done with them. */
export interface LeftCommits {
  /** The newest when they were asked. */
  head: string
  /** A new branch for them. Without it they are left behind. */
  keptOn?: string
}
