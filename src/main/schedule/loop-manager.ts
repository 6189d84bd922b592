import type { DetectedCliSession } from '../../shared/agent-links'

/** Keeps long-running agents in terminals of their own. There are none yet. */
export class LoopManager {
  /** A conversation was found for a terminal, which may be a loop's. */
  noteCliSession(_session: DetectedCliSession): void {}
}
