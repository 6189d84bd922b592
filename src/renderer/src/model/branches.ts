import { useEffect, useState } from 'react'
import type { Workspace } from '../../../shared/records/workspaces'

export interface BranchInfo {
  /** The one that the folder is on. */
  current: string
  /** The local branches. */
  all: string[]
  /** Those checked out in worktrees. */
  worktreeBranches: string[]
}

export type BranchMap = Readonly<Record<string, BranchInfo | undefined>>

interface ListedBranches {
  current: string
  all: string[]
  worktreeBranches?: string[]
}

/** Null for a folder that is no git repository. */
export async function readBranches(path: string): Promise<BranchInfo | null> {
  const listed = (await window.api.gitListBranches(path)) as ListedBranches | null
  return (
    listed && {
      current: listed.current,
      all: listed.all.filter(name => !name.startsWith('remotes/')),
      worktreeBranches: listed.worktreeBranches ?? [],
    }
  )
}

/** The branches of every workspace, read again whenever the workspaces change. */
export function useWorkspaceBranches(workspaces: readonly Workspace[]): BranchMap {
  const [branches, setBranches] = useState<BranchMap>({})
  useEffect(() => {
    let isLatest = true
    const readAll = async () => {
      const read: Record<string, BranchInfo> = {}
      for (const { id, name, path } of workspaces) {
        if (!isLatest) return
        try {
          const info = await readBranches(path)
          if (info) read[id] = info
        } catch (error) {
          console.debug(`Could not load branches for ${name}:`, error)
        }
      }
      if (isLatest) setBranches(read)
    }
    void readAll()
    return () => {
      isLatest = false
    }
  }, [workspaces])
  return branches
}
