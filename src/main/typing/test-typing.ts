/*
 * Runs one check against every kind of agent at once, all within a single started service, and
 * provides a long text to type.
 */
import { AGENT_KINDS, type AgentKind } from '../../shared/agents'
import { PACE, startService } from '../control-api/test-service'

export const LONG_TEXT = Array.from({ length: 30 }, (_, index) => `Line ${index} of a long text`).join('\n')

/** Each agent gets a terminal of its own, all at the same time. */
export async function forEachAgent(
  script: string,
  run: (
    agent: { id: string; heard(): unknown[]; tell(): void; stop(): Promise<void>; name: AgentKind },
    started: ReturnType<typeof startService>,
  ) => Promise<void>,
  pace = PACE,
) {
  const started = startService({ pace })
  // The first run that fails rejects the whole, while the others still go on.
  await Promise.all(
    AGENT_KINDS.map(async name => run({ ...(await started.openAgent(name, script)), name }, started)),
  )
}
