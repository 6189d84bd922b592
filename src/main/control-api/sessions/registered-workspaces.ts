import type { Workspace } from '../../../shared/records/workspaces'
import type { ChecklistStore } from '../../organisation/checklist-store'
import type { RecordStore } from '../../records/store'
import type { SessionRecords } from './session-records'

/** Removes workspaces that agents registered. Those for their sessions only go away with the last one. */
export class RegisteredWorkspaces {
  constructor(
    private readonly store: RecordStore,
    private readonly records: SessionRecords,
    private readonly checklists: Pick<ChecklistStore, 'forgetWorkspace'>,
  ) {}

  /** Answers whether the workspace was one of those, and had no session left. */
  removeIfSpentEphemeral(workspaceId: string): boolean {
    const workspaces = this.records.workspaces()
    const isSpent = workspaces.some(
      workspace => workspace.id === workspaceId && isSpentEphemeral(workspace, workspaces),
    )
    if (isSpent) this.removeWorkspace(workspaceId)
    return isSpent
  }

  pruneSpentEphemeral(): void {
    for (const { id } of this.records.workspaces()) this.removeIfSpentEphemeral(id)
  }

  removeWorkspace(workspaceId: string): void {
    this.store.set(
      'workspaces',
      this.records.workspaces().filter(({ id }) => id !== workspaceId),
    )
    this.checklists.forgetWorkspace(workspaceId)
    this.records.tell({ type: 'workspaceRemoved', workspaceId })
  }
}

/** A worktree keeps the workspace that it belongs to. */
function isSpentEphemeral(
  { id, aiRegistration, sessions }: Workspace,
  workspaces: readonly Workspace[],
): boolean {
  if (!aiRegistration?.ephemeral || sessions.length > 0) return false
  return !workspaces.some(({ parentWorkspaceId }) => parentWorkspaceId === id)
}
