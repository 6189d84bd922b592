import { AGENTS, type AgentKind } from '../../shared/agents'
import type { RunningProcess } from '../agent-programs/processes/agent-processes'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import type { TerminalMirror } from '../terminal/mirror/terminal-mirror'

/**
 * What to tell of an agent whose input box was never found, as in a version that draws another one; null while something else
 * may have taken the place of the box.
 */
export function whyUnreadable(
  terminalId: string,
  agent: AgentKind,
  process: RunningProcess,
  mirror: Pick<TerminalMirror, 'boxFoundAt' | 'title'>,
): string | null {
  const { ownState, stateInTitle, versionOf } = AGENT_PROGRAMS[agent]
  if (mirror.boxFoundAt(terminalId, agent) >= process.startedAt) return null
  const state = ownState?.(process)?.state ?? stateInTitle?.(mirror.title(terminalId) ?? '')
  if (state === 'waiting') return null
  const version = versionOf?.(process)
  const name = version ? `${AGENTS[agent].name} (${version})` : AGENTS[agent].name
  return `Orvane can't find the input box of this ${name}. Write in its terminal.`
}
