/** How most window requests answer. `error` is a sentence for the user. */
export type Result<Data, ErrorType extends string = 'UNKNOWN_ERROR'> =
  { success: true; data: Data } | { success: false; error: string; errorType?: ErrorType }

/** The answer of a step that has nothing to tell but whether it worked. */
export type Outcome = { success: true } | { success: false; error: string; errorType?: 'UNKNOWN_ERROR' }

export type WorktreeErrorType = 'UNKNOWN_ERROR' | 'NOT_A_REPO' | 'BRANCH_EXISTS' | 'WORKTREE_EXISTS'

export interface WorktreeSyncCounts {
  imported: number
  removed: number
  updated: number
}
