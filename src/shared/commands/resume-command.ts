import { AGENTS, type AgentKind, can } from '../agents'
import { decideAgentCommand, type ResolveAlias } from './agent-command'
import { plainStartCommand } from './plain-start-command'

/** Starts an agent as before, but with a conversation that it had. */
export function resumeCommand(
  agent: AgentKind,
  conversationId: string,
  savedCommand: string,
  resolveAlias?: ResolveAlias,
): string {
  const start = can(agent, 'keepFlags')
    ? decideAgentCommand(savedCommand, agent, resolveAlias).inputCommand
    : plainStartCommand(agent, savedCommand)
  return `${start} ${AGENTS[agent].resume} ${conversationId}`
}
