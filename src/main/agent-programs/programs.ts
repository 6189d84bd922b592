import { AGENT_KINDS, type AgentKind } from '../../shared/agents'
import type { AgentProgram } from './agent-program'
import { agy } from './agy/program'
import { claude } from './claude/program'
import { codex } from './codex/program'
import { opencode } from './opencode/program'

export const AGENT_PROGRAMS: Readonly<Record<AgentKind, AgentProgram>> = { claude, codex, agy, opencode }

/** The agent that a process with these arguments is, if it talks with whoever sits at its terminal. */
export function agentRunBy(argv: string): AgentKind | null {
  return AGENT_KINDS.find(agent => AGENT_PROGRAMS[agent].isInteractive(argv)) ?? null
}
