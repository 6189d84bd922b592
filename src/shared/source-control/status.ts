/** How a folder stands in its repository. All paths begin at the repository's top folder. */
export interface GitStatus {
  /** The repository's top folder. */
  top: string
  /** `NO_BRANCH` while the folder is on none, as during a rebase. */
  branch: string
  /** The commit that it is on; empty before the first one. */
  commit: string
  /** Changed in the working tree since they were staged or committed. */
  modified: string[]
  /** What the next commit takes, renamed files under their new names. */
  staged: string[]
  /** Tells whether what is staged has changed since. */
  stagedHash: string
  untracked: string[]
  conflicted: string[]
  deleted: string[]
  renamed: { from: string; to: string }[]
  created: string[]
  /** Commits that the upstream lacks. */
  ahead: number
  /** Commits that the branch lacks. */
  behind: number
  /** No remote has the branch yet, though there is one to push it to. */
  isUnpublished: boolean
  isMerging: boolean
}

export const NO_BRANCH = 'unknown'

/** What somebody has read of the next commit. */
export type ReadStaged = Pick<GitStatus, 'staged' | 'stagedHash'>

/** Where somebody has read that the folder is. Without the commit, the branch may have gone on since. */
export type ReadPlace = Pick<GitStatus, 'branch'> & { commit?: string }

export const hasCommitsToPush = ({ ahead, isUnpublished }: Pick<GitStatus, 'ahead' | 'isUnpublished'>) =>
  ahead > 0 || isUnpublished

export interface Commit {
  hash: string
  /** Its first line. */
  message: string
  author: string
  date: string
}

/** What going back to a commit takes away. */
export interface ResetLoss extends Required<ReadPlace> {
  /** How many commits lie behind the one to go back to. */
  commits: number
  /** How many files a hard reset changes or deletes that nobody has committed. */
  files: number
}
