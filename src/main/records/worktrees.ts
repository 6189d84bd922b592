import { existsSync, mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Result, WorktreeErrorType } from '../../shared/records/results'
import type { Workspace } from '../../shared/records/workspaces'
import { git, isInWorkTree } from '../git'
import { folderFromSettings } from './folder-from-settings'
import { newWorkspace } from './new-workspace'
import { type RecordStore, storedSettings, storedWorkspaces } from './store'

/** Checks out a new branch beside the parent workspace's folder and stores a workspace for it. */
export async function addWorktreeWorkspace(
  store: RecordStore,
  homeFolder: string,
  parentWorkspaceId: string,
  branchName: string,
): Promise<Result<Workspace, WorktreeErrorType>> {
  const parent = storedWorkspaces(store).find(workspace => workspace.id === parentWorkspaceId)
  if (!parent) return refusal('Parent workspace not found')
  try {
    const worktreesFolder = folderFromSettings(storedSettings(store).worktreePath, homeFolder)
    const path = worktreeFolder(parent, branchName, worktreesFolder)
    mkdirSync(dirname(path), { recursive: true })

    const gitThere = (...args: string[]) => git(parent.path, ...args)
    if (!(await isInWorkTree(gitThere))) return refusal('Not a git repository', 'NOT_A_REPO')
    // Git would take the second for an option.
    if (!branchName || branchName.startsWith('-'))
      return refusal(`'${branchName}' is not a valid branch name`)
    const branches = await gitThere('for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads')
    if (branches.split('\n').includes(branchName)) {
      return refusal(`Branch '${branchName}' already exists`, 'BRANCH_EXISTS')
    }
    if (existsSync(path)) return refusal(`Worktree path '${path}' already exists`, 'WORKTREE_EXISTS')

    await gitThere('worktree', 'add', '-b', branchName, '--', path)
    const current = (await gitThere('branch', '--show-current')).trim()
    const worktree = newWorkspace({
      name: branchName,
      path,
      parentWorkspaceId,
      branchName,
      baseBranch: current || 'main',
    })
    store.set('workspaces', [...storedWorkspaces(store), worktree])
    return { success: true, data: worktree }
  } catch (error) {
    console.error('Failed to create worktree:', error)
    return refusal((error as Error).message)
  }
}

/**
 * Removes a worktree's folder and, if asked to, its branch. What git refuses is logged and left as it is; answers why
 * the folder is still there, or null.
 */
export async function removeWorktree(
  parent: Workspace,
  worktree: Workspace,
  branchToDelete: string | null,
): Promise<string | null> {
  const remove = ['worktree', 'remove', '--force', '--', worktree.path]
  const refusal = await inRepository(parent, 'remove worktree', remove)
  if (branchToDelete) await inRepository(parent, 'delete branch', ['branch', '-D', '--', branchToDelete])
  return existsSync(worktree.path) ? refusal : null
}

/** Answers why git refused, or null. */
async function inRepository(parent: Workspace, purpose: string, command: string[]): Promise<string | null> {
  try {
    await git(parent.path, ...command)
    return null
  } catch (error) {
    const { message } = error as Error
    console.error(`Failed to ${purpose}:`, message)
    return message
  }
}

function worktreeFolder(parent: Workspace, branchName: string, worktreesFolder: string | null): string {
  const folderName = branchName.replaceAll('/', '-')
  return worktreesFolder
    ? join(worktreesFolder, parent.name, folderName)
    : join(dirname(parent.path), `${parent.name}-worktrees`, folderName)
}

function refusal(error: string, errorType: WorktreeErrorType = 'UNKNOWN_ERROR') {
  return { success: false as const, error, errorType }
}
