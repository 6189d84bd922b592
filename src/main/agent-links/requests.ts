/*
 * Answers three window requests by handing each to the object that holds the state, so a caller
 * gets whatever `links`, `pending` or `installed` gives at that moment.
 */
import type { WindowRequests } from '../../bridge/types'
import type { AgentCliChecker } from '../agent-programs/installed/agent-cli-checker'
import type { AgentServices } from './agent-services'

export function registerAgentRequests(
  requests: WindowRequests,
  { links, pending }: Pick<AgentServices, 'links' | 'pending'>,
  installed: Pick<AgentCliChecker, 'get'>,
): void {
  requests.handle('clearSessionCliInfo', (_, workspaceId, sessionId) => links.clear(workspaceId, sessionId))
  requests.handle('getPendingAgents', () => pending.list())
  requests.handle('agentCliStatus', () => installed.get())
}
