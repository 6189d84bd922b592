/*
 * Keeps the last successful probe result for under 60 seconds, and lets callers who come during a
 * probe share its promise.
 */
import { type AgentCliStatuses, unknownAgentCliStatuses } from '../../../shared/agent-links'

const CLI_CACHE_MS = 60_000

/** Which agents are installed. Asks once a minute at the most, and once for all who ask meanwhile. */
export class AgentCliChecker {
  private known: { statuses: AgentCliStatuses; at: number } | null = null
  private asking: Promise<AgentCliStatuses> | null = null

  constructor(
    private readonly probe: () => Promise<AgentCliStatuses>,
    private readonly now: () => number = Date.now,
  ) {}

  get(): Promise<AgentCliStatuses> {
    if (this.known && this.now() - this.known.at < CLI_CACHE_MS) return Promise.resolve(this.known.statuses)
    this.asking ??= this.ask().finally(() => {
      this.asking = null
    })
    return this.asking
  }

  private async ask(): Promise<AgentCliStatuses> {
    try {
      const statuses = await this.probe()
      // Stamped when the probe ends, so its own duration takes nothing from the minute.
      this.known = { statuses, at: this.now() }
      return statuses
    } catch {
      // `known` stays as it is, so the next get() after this probes again.
      return unknownAgentCliStatuses()
    }
  }
}
