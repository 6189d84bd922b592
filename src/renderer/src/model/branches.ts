import { useEffect } from 'react'
import { create } from 'zustand'
import { findWorkspace } from '../../../shared/records/lists'
import type { BranchList } from '../../../shared/source-control/branches'
import { readModel, useWindow } from './model'
import { viewedWorkspaceId } from './on-screen'

/** By the workspace's id; none for a folder outside git, and until it has been read. */
const useBranches = create<Readonly<Record<string, BranchList | undefined>>>(() => ({}))

/** The branches of a workspace's folder. `all` holds local ones only. */
export const useBranchInfo = (workspaceId: string) => useBranches(branches => branches[workspaceId])

export const getBranchInfo = (workspaceId: string) => useBranches.getState()[workspaceId]

/** Reads the branches of one workspace anew. */
export async function reloadBranches(workspaceId: string): Promise<void> {
  const workspace = findWorkspace(readModel().workspaces, workspaceId)
  if (!workspace) return
  const listed = await window.api.gitListBranches(workspace.path)
  const local = listed && { ...listed, all: listed.all.filter(name => !name.startsWith('remotes/')) }
  // Lines that stay as they are aren't drawn again.
  if (JSON.stringify(local ?? undefined) === JSON.stringify(getBranchInfo(workspaceId))) return
  useBranches.setState({ [workspaceId]: local ?? undefined })
}

/**
 * Keeps the branches current: those of every workspace when the workspaces change, and of the one in view also when the
 * person comes to it, as they may have switched in its terminal or elsewhere.
 */
export function useWorkspaceBranches(): void {
  const folders = useWindow(({ workspaces }) => JSON.stringify(workspaces.map(({ id, path }) => [id, path])))
  useEffect(() => {
    let isLatest = true
    const readAll = async () => {
      for (const [id] of JSON.parse(folders) as [string, string][]) if (isLatest) await tryReloadBranches(id)
    }
    void readAll()
    return () => {
      isLatest = false
    }
  }, [folders])

  const viewedId = useWindow(viewedWorkspaceId)
  useEffect(() => {
    if (viewedId === null) return
    const reload = () => void tryReloadBranches(viewedId)
    reload()
    window.addEventListener('focus', reload)
    return () => window.removeEventListener('focus', reload)
  }, [viewedId])
}

export async function tryReloadBranches(workspaceId: string): Promise<void> {
  try {
    await reloadBranches(workspaceId)
  } catch (error) {
    console.debug(`Could not load the branches of ${workspaceId}:`, error)
  }
}
