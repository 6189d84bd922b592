import type { AgentConversationList, ConnectedConversation } from '../../../shared/agent-conversations'
import type { AgentConversations } from '../../agent-links/conversations/agent-conversations'
import type { AiMarks } from './ai-marks'

/** Links sessions to their agents' conversations for agents and scripts. */
export class ConversationConnections {
  constructor(
    private readonly conversations: Pick<AgentConversations, 'list' | 'connect'>,
    private readonly aiControl: AiMarks,
  ) {}

  readonly listAgentConversations = (sessionId: string): Promise<AgentConversationList> =>
    this.conversations.list(sessionId)

  /** Only typing into the session marks it; a link alone doesn't. `input` comes from outside. */
  readonly connectAgentConversation = (
    sessionId: string,
    input: unknown,
    client?: string,
  ): Promise<ConnectedConversation> =>
    this.conversations.connect(sessionId, input, {
      beforeWrite: () => void this.aiControl.connect(sessionId, client),
    })
}
