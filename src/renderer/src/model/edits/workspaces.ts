import { pinnedWorkspace } from '../../../../shared/records/changes'
import { findSession, findWorkspace, withRecord } from '../../../../shared/records/lists'
import type { Result } from '../../../../shared/records/results'
import type { Workspace } from '../../../../shared/records/workspaces'
import type { WorktreeLoss } from '../../../../shared/records/worktree-loss'
import { getErrorMessage } from '../../../../shared/source-control/error-message'
import { whileEnding } from '../ending/end-sessions'
import { showFailure, showMessageBox } from '../message-box'
import { changeModel, readModel } from '../model'
import { withoutWorkspace } from '../records'
import {
  isMoreLost,
  lockNotice,
  othersNotice,
  workspaceQuestion,
  worktreeQuestion,
} from './removal-questions'

/** Lets the person choose a folder. Answers the new workspace, or null when they thought better of it. */
export async function handleAddWorkspace(): Promise<Workspace | null> {
  const answer = await window.api.addWorkspace()
  if (!answer?.success) return null
  addToModel(answer.data)
  // Its worktrees may have been projects of their own since it was taken off the list.
  if (readModel().settings.showWorktrees ?? true) {
    handleReloadWorktrees().catch(error => console.error('[sidebar] Worktrees were not reloaded:', error))
  }
  return answer.data
}

/** A new worktree may have the row of a former one. */
function addToModel(workspace: Workspace): void {
  changeModel(({ workspaces }) => ({
    workspaces: findWorkspace(workspaces, workspace.id)
      ? withRecord(workspaces, workspace.id, () => workspace)
      : [...workspaces, workspace],
  }))
}

/**
 * Asks first, and says what would be lost with a worktree. Agents go on there while the person reads: once more is lost than
 * was `accepted`, they are asked anew.
 */
export async function handleRemoveWorkspace(
  workspaceId: string,
  accepted: Result<WorktreeLoss> | null = null,
): Promise<void> {
  const workspace = findWorkspace(readModel().workspaces, workspaceId)
  if (!workspace) return
  const loss = workspace.parentWorkspaceId ? await readLoss(workspaceId) : null
  if (!loss) {
    const onConfirm = () => void removeWorkspace(workspaceId)
    changeModel({ confirmation: { ...workspaceQuestion(workspace), onConfirm } })
  } else if (loss.success && loss.data.lock !== null) {
    await showMessageBox(lockNotice(workspace, loss.data.lock))
  } else if (loss.success && loss.data.others.length > 0) {
    await showMessageBox(othersNotice(workspace, loss.data.others))
  } else if (accepted && !isMoreLost(loss, accepted)) {
    await removeWorkspace(workspaceId)
  } else {
    const question = worktreeQuestion(workspace, loss, accepted !== null)
    const onConfirm = () => void handleRemoveWorkspace(workspaceId, loss)
    changeModel({ confirmation: { ...question, onConfirm } })
  }
}

async function readLoss(workspaceId: string): Promise<Result<WorktreeLoss> | null> {
  try {
    return await window.api.getWorktreeLoss(workspaceId)
  } catch (error) {
    return { success: false, error: (error as Error).message }
  }
}

async function removeWorkspace(workspaceId: string): Promise<void> {
  try {
    await whileEnding(workspaceId, async () => {
      const sessions = findWorkspace(readModel().workspaces, workspaceId)?.sessions ?? []
      // First, since what runs there may still write to a worktree's folder.
      await Promise.all(sessions.map(session => window.api.killTerminal(session.id)))
      await window.api.removeWorkspace(workspaceId)
      changeModel(model => withoutWorkspace(model, workspaceId))
    })
  } catch (error) {
    await showFailure('Delete Workspace', error)
  }
}

/** Answers the new worktree, or why there is none. */
export async function handleAddWorktreeWorkspace(
  parentWorkspaceId: string,
  branchName: string,
): Promise<Workspace | string> {
  const answer = await window.api.addWorktreeWorkspace(parentWorkspaceId, branchName)
  if (answer.success) {
    addToModel(answer.data)
    return answer.data
  }
  return answer.errorType === 'UNKNOWN_ERROR' ? answer.error : getErrorMessage(answer.errorType, answer.error)
}

export async function handleCreatePlayground(): Promise<Workspace> {
  const workspace = await window.api.createPlayground()
  addToModel(workspace)
  return workspace
}

/** Rejects with a sentence for the person. */
export async function handleReloadWorktrees(): Promise<void> {
  const answer = await window.api.syncWorktreeWorkspaces()
  if (!answer.success) throw new Error(answer.error || 'Failed to sync worktrees')
  await refreshWorkspacesFromStore()
}

export async function refreshWorkspacesFromStore(): Promise<void> {
  const workspaces = await window.api.getWorkspaces()
  // At once: what is pushed while the folders are read is newer than this answer.
  changeModel(({ workspaceOrder, sessionOrders, activeWorkspaceId, activeSessionId }) => ({
    workspaces,
    workspaceOrder: workspaceOrder.filter(id => findWorkspace(workspaces, id)),
    sessionOrders: Object.fromEntries(
      Object.entries(sessionOrders).flatMap(([id, order]) => {
        const sessions = findWorkspace(workspaces, id)?.sessions
        return sessions ? [[id, order?.filter(id => sessions.some(session => session.id === id))]] : []
      }),
    ),
    activeWorkspaceId: findWorkspace(workspaces, activeWorkspaceId)?.id ?? null,
    activeSessionId: findSession(workspaces, activeSessionId)?.session.id ?? null,
  }))
  changeModel({ folders: await window.api.getFolders() })
}

export async function handleTogglePin(workspaceId: string): Promise<void> {
  const isPinned = await window.api.togglePinWorkspace(workspaceId)
  changeModel(({ workspaces }) => ({
    workspaces: withRecord(workspaces, workspaceId, workspace => pinnedWorkspace(workspace, isPinned)),
  }))
}
