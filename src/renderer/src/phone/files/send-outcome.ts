/*
 * Turns the answer to a sent comment into what the person is told and may do next. Sent and queued
 * both count as done. A rejection is sorted by its reason, and refusals start with every
 * permission off, so each case names only what it allows.
 */
import { AGENTS, type AgentKind } from '../../../../shared/agents'
import type { SendResult } from '../../../../shared/conversation/chat-result'
import { computerWord } from '../../ui/mac'

export interface CommentTarget {
  id: string
  name: string
  agent: AgentKind
}

/** What became of a comment. */
export type SendOutcome =
  | { kind: 'done'; notice: string }
  /** The agent's input box holds this text. */
  | { kind: 'busy'; draft: string }
  | {
      kind: 'refused'
      message: string
      canSendAgain: boolean
      /** Another session may take it. */
      canChoose: boolean
      /** The person has something to do in the chat. */
      opensChat: boolean
    }

/**
 * The spread comes last so that a case can switch single flags on; what it leaves out stays false.
 */
const refused = (
  message: string,
  may: Partial<Extract<SendOutcome, { kind: 'refused' }>> = {},
): SendOutcome => ({
  kind: 'refused',
  message,
  canSendAgain: false,
  canChoose: false,
  opensChat: false,
  ...may,
})

export const NOT_ANSWERING = refused(`The ${computerWord} is not answering`, { canSendAgain: true })

export function sendOutcome(result: SendResult, { name, agent }: CommentTarget): SendOutcome {
  if (result.status === 'sent') return { kind: 'done', notice: `Sent to ${name}` }
  if (result.status === 'queued') {
    const notice = `${AGENTS[agent].shortName} is working — it gets this when the turn ends.`
    return { kind: 'done', notice }
  }
  const { reason, message, draft } = result
  switch (reason) {
    case 'awaiting_input':
      return refused('The agent is asking a question. Answer it, then send this again.', {
        canSendAgain: true,
        opensChat: true,
      })
    case 'input_busy':
      // Without a draft there is no text to show as being in the way, so it becomes a plain
      // refusal that may be tried again.
      return draft ? { kind: 'busy', draft } : refused(message, { canSendAgain: true })
    case 'not_submitted':
      // A second one would be typed behind the first.
      return refused('The words are in the terminal’s input box but did not send. Press Enter there.', {
        opensChat: true,
      })
    case 'no_agent':
    case 'exited':
    case 'not_running':
    case 'unknown_session':
    case 'conversation_changed':
    case 'unseen':
      // These reasons concern the session rather than the comment, so the same words may be sent
      // again or to another session.
      return refused(message, { canSendAgain: true, canChoose: true })
    default:
      // Any other reason, such as 'too_large', keeps its own message and offers nothing further.
      return refused(message)
  }
}

/**
 * Takes an error code and message instead of a send result. For a session that is gone the given
 * message is replaced by advice to choose another.
 */
export const routeRefusal = (code: string, message: string): SendOutcome =>
  code === 'unknown_session'
    ? refused(`That session is gone from the ${computerWord}. Choose another.`, {
        canSendAgain: true,
        canChoose: true,
      })
    : refused(message)
