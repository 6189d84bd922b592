import type { Workspace } from '../../../shared/records/workspaces'
import type { ChecklistStore } from '../../organisation/checklist-store'
import type { SessionRecords } from '../../records/session-records'
import type { RecordStore } from '../../records/store'
import { Refusal } from '../../refusal'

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

  /** Takes a workspace off the sidebar for an agent. The folder itself stays as it is. */
  readonly unregisterWorkspace = (workspaceId: string): void => {
    const workspaces = this.records.workspaces()
    const workspace = this.records.requireWorkspace(workspaceId, workspaces)
    const { aiRegistration, isHome, isPlayground, sessions } = workspace
    if (!aiRegistration || isHome || isPlayground) {
      const message =
        'The user added this workspace; only workspaces the API registered can be unregistered. Ask the user to remove it.'
      throw new Refusal('not_ai_registered', message)
    }
    if (sessions.length > 0) {
      const message = `The workspace still has ${sessions.length} open session(s). Close them first.`
      throw new Refusal('has_sessions', message)
    }
    if (workspaces.some(({ parentWorkspaceId }) => parentWorkspaceId === workspaceId)) {
      const message = 'Worktree workspaces are registered under this one. Remove them first.'
      throw new Refusal('has_worktrees', message)
    }
    this.removeWorkspace(workspaceId)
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
