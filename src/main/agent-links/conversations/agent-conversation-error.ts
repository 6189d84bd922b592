import type { AgentConversationFailure } from '../../../shared/agent-conversations'

type Details = Omit<AgentConversationFailure['error'], 'code' | 'message'>

/** A refusal to list or link a conversation, with a sentence for the person who asked. */
export class AgentConversationError extends Error {
  constructor(
    /** As HTTP has it. */
    readonly status: 400 | 404 | 409,
    readonly code: string,
    message: string,
    readonly details: Details = {},
  ) {
    super(message)
  }
}
