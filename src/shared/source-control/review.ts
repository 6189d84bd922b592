/** Since the branch left the one that it was made from, or since the last commit. */
export type DiffBase = 'base-branch' | 'head'

export interface DiffFile {
  path: string
  /** Of a renamed or copied file. */
  oldPath?: string
  status: 'added' | 'deleted' | 'renamed' | 'modified'
  additions: number
  deletions: number
  binary: boolean
}

export interface DiffSummary {
  base: DiffBase
  /** What is compared, in words. */
  baseLabel: string
  files: DiffFile[]
  totalAdditions: number
  totalDeletions: number
}

export interface DiffLine {
  type: 'add' | 'del' | 'context'
  oldNumber: number | null
  newNumber: number | null
  content: string
}

export interface DiffHunk {
  /** The whole line that git begins it with. */
  header: string
  lines: DiffLine[]
}

export interface FileDiff {
  path: string
  status: 'added' | 'modified'
  hunks: DiffHunk[]
  binary: boolean
  /** More changed than is kept. */
  truncated: boolean
}
