import type { WindowRequests } from '../../bridge/types'
import type { AgentCliChecker } from '../agent-programs/installed/agent-cli-checker'
import type { AgentServices } from './agent-services'

export function registerAgentRequests(
  requests: WindowRequests,
  { links, captures }: Pick<AgentServices, 'links' | 'captures'>,
  installed: Pick<AgentCliChecker, 'get'>,
): void {
  requests.handle('clearSessionCliInfo', (_, workspaceId, sessionId) => links.clear(workspaceId, sessionId))
  requests.handle('getPendingAgents', () =>
    [...captures.codexAwaitingFirstMessage].map(sessionId => ({ sessionId, agent: 'codex' })),
  )
  requests.handle('agentCliStatus', () => installed.get())
}
