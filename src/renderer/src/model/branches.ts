import { useEffect } from 'react'
import { create } from 'zustand'
import { sortedWorkspaces } from './display-order'
import { useWindow } from './model'

export interface BranchInfo {
  /** The one that the folder is on. */
  current: string
  /** The local branches. */
  all: string[]
  /** Those checked out in worktrees. */
  worktreeBranches: string[]
}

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

/** By the workspace's id; none for a folder outside git, and until it has been read. */
const useBranches = create<Readonly<Record<string, BranchInfo | undefined>>>(() => ({}))

export const useBranchInfo = (workspaceId: string) => useBranches(branches => branches[workspaceId])

/** Reads the branches of every workspace, and again whenever the workspaces change. */
export function useWorkspaceBranches(): void {
  const workspaces = useWindow(sortedWorkspaces)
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
      if (isLatest) useBranches.setState(read, true)
    }
    void readAll()
    return () => {
      isLatest = false
    }
  }, [workspaces])
}
