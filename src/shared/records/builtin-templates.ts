import { AGENT_KINDS, type AgentKind } from '../agents'
import type { CustomTemplate } from './workspaces'

export interface AgentTemplate extends CustomTemplate {
  agent: AgentKind
}

/** One template an agent, so that a new session can start any of them without preparation. */
export const BUILTIN_AGENT_TEMPLATES: readonly AgentTemplate[] = [
  {
    id: 'builtin-claude-code',
    name: 'Claude Code',
    icon: 'claude',
    description: 'Start Claude Code in this folder',
    command: 'claude',
    agent: 'claude',
  },
  {
    id: 'builtin-codex',
    name: 'Codex',
    icon: 'codex',
    description: 'Start Codex in this folder',
    command: 'codex',
    agent: 'codex',
  },
  {
    id: 'builtin-antigravity',
    name: 'Antigravity',
    icon: 'agy',
    description: 'Start the Antigravity CLI in this folder',
    command: 'agy',
    agent: 'agy',
  },
  {
    id: 'builtin-opencode',
    name: 'OpenCode',
    icon: 'opencode',
    description: 'Start OpenCode in this folder',
    command: 'opencode',
    agent: 'opencode',
  },
]

/** The agent that a command line starts: its first word, whatever folder it names. */
export function agentOfCommand(command: string | null | undefined): AgentKind | null {
  const program = command?.trim().split(/\s+/)[0]?.split('/').at(-1)
  return AGENT_KINDS.find(agent => agent === program) ?? null
}

/** Those whose agent no template of the person's own starts already. */
export function builtinTemplatesFor(customTemplates: readonly CustomTemplate[]): AgentTemplate[] {
  const covered = new Set(customTemplates.map(template => agentOfCommand(template.command)))
  return BUILTIN_AGENT_TEMPLATES.filter(template => !covered.has(template.agent))
}
