import type { WindowRequests } from '../../bridge/types'
import type { AgentCliChecker } from '../agent-programs/installed/agent-cli-checker'
import type { AgentServices } from './agent-services'

export function registerAgentRequests(
  requests: WindowRequests,
  { links }: Pick<AgentServices, 'links'>,
  installed: Pick<AgentCliChecker, 'get'>,
): void {
  requests.handle('clearSessionCliInfo', (_, workspaceId, sessionId) => links.clear(workspaceId, sessionId))
  requests.handle('agentCliStatus', () => installed.get())
}
