import type { AgentConversationList, ConnectedConversation } from '../../../shared/agent-conversations'
import { AgentConversationError } from '../../agent-links/conversations/agent-conversation-error'
import type { AgentConversations } from '../../agent-links/conversations/agent-conversations'
import { ControlApiError } from '../control-api-error'
import type { AiControl } from './ai-control'

/** Links sessions to their agents' conversations for agents and scripts. */
export class ConversationConnections {
  constructor(
    private readonly conversations: Pick<AgentConversations, 'list' | 'connect'>,
    private readonly aiControl: AiControl,
  ) {}

  readonly listAgentConversations = (sessionId: string): Promise<AgentConversationList> =>
    conversationAction(() => this.conversations.list(sessionId))

  /** Only typing into the session marks it; a link alone doesn't. `input` comes from outside. */
  readonly connectAgentConversation = (
    sessionId: string,
    input: unknown,
    client?: string,
  ): Promise<ConnectedConversation> =>
    conversationAction(() =>
      this.conversations.connect(sessionId, input, {
        beforeWrite: () => void this.aiControl.connect(sessionId, client),
      }),
    )
}

async function conversationAction<Answer>(action: () => Promise<Answer>): Promise<Answer> {
  try {
    return await action()
  } catch (error) {
    if (!(error instanceof AgentConversationError)) throw error
    const { status, code, message, details } = error
    throw new ControlApiError(status, code, message, { ...details })
  }
}
