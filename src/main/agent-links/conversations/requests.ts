/*
 * Answers the window's requests to list and connect conversations, turning a rejection into an
 * ordinary result with an `error`.
 */
import type { WindowRequests } from '../../../bridge/types'
import type { AgentConversationFailure } from '../../../shared/agent-conversations'
import { Refusal } from '../../refusal'
import type { AgentConversations } from './agent-conversations'

export function registerConversationRequests(
  requests: WindowRequests,
  conversations: Pick<AgentConversations, 'list' | 'connect'>,
): void {
  requests.handle('listAgentConversations', (_, sessionId) => conversations.list(sessionId).catch(failure))
  // `body` is passed on unchecked, since `connect` validates it itself.
  requests.handle('connectAgentConversation', (_, sessionId, body) =>
    conversations.connect(sessionId, body).catch(failure),
  )
}

function failure(error: unknown): AgentConversationFailure {
  if (error instanceof Refusal) {
    // Details join the code and message: a `linked_elsewhere` refusal also carries `linkedTo`.
    return { error: { code: error.code, message: error.message, ...error.details } }
  }
  // The cause goes to the log only; the window gets a general message.
  console.error('[agent-conversations] Request failed:', error)
  return { error: { code: 'internal', message: 'Could not read or connect the conversation.' } }
}
