/** The person's checklists. None can be made yet. */
export class ChecklistStore {
  list(): unknown[] {
    return []
  }

  forgetWorkspace(_workspaceId: string): void {}
}
