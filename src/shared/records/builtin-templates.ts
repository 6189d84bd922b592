import { AGENT_KINDS, AGENTS, type AgentKind, agentNamed } from '../agents'
import type { CustomTemplate } from './workspaces'

export interface AgentTemplate extends CustomTemplate {
  agent: AgentKind
}

/** One template an agent, so that a new session can start any of them without preparation. */
export const BUILTIN_AGENT_TEMPLATES: readonly AgentTemplate[] = AGENT_KINDS.map(agent => {
  const { name, product, templateId } = AGENTS[agent]
  return {
    id: templateId,
    name,
    icon: agent,
    description: `Start ${product} in this folder`,
    command: agent,
    agent,
  }
})

/** The agent that a command line starts: its first word, whatever folder it names. */
export function agentOfCommand(command: string | null | undefined): AgentKind | null {
  const program = command?.trim().split(/\s+/)[0]?.split('/').at(-1)
  return agentNamed(program)
}

/** Those whose agent no template of the person's own starts already. */
export function builtinTemplatesFor(customTemplates: readonly CustomTemplate[]): AgentTemplate[] {
  const covered = new Set(customTemplates.map(template => agentOfCommand(template.command)))
  return BUILTIN_AGENT_TEMPLATES.filter(template => !covered.has(template.agent))
}
