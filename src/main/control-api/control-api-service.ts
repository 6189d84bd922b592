interface ControlApiServiceDependencies {
  mirror: { detach(terminalId: string): void }
  /** Called while the session is still stored. */
  onSessionForgotten(sessionId: string): void
}

/** What agents can do with sessions and workspaces. They cannot open any yet. */
export class ControlApiService {
  constructor(private readonly deps: ControlApiServiceDependencies) {}

  /** Drops what is held for a session that the person ends. Its terminal is the window's to kill. */
  forgetSession(sessionId: string): void {
    this.deps.mirror.detach(sessionId)
    this.deps.onSessionForgotten(sessionId)
  }

  /** Removes a workspace that an agent registered for its sessions only; answers whether it did. */
  removeIfSpentEphemeral(_workspaceId: string): boolean {
    return false
  }

  pruneSpentEphemeral(): void {}

  /** Lists a background session like any other. */
  revealSession(_sessionId: string): void {}
}
