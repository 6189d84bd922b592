import type { SessionScreenStatusMessage } from '../../shared/session-screen-status'

/** Judges every session's screen for its status dot. It never runs yet, so there are no dots. */
export class SessionScreenStatusPoller {
  setSidebarShown(_shown: boolean): void {}

  start(): void {}

  stop(): void {}

  /** What counts as seen has changed. */
  nudge(): void {}

  snapshot(): SessionScreenStatusMessage {
    return { enabled: false, running: false, reset: true, changes: [] }
  }
}
