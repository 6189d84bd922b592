/** The longest message, in UTF-16 code units. */
export const MAX_CHAT_TEXT_LENGTH = 100_000

/** Who asks for something in a chat. Without a sender it is this machine itself: its windows, the control API. */
export interface ChatSender {
  /** "device:" and a paired phone's id, or "tailscale:" and the login of a phone's owner. */
  origin?: string
  /** Asked again before each key: a device may have been disconnected meanwhile. */
  allowed(): boolean
}

/** What became of something that a person did in a chat. */
export type ChatResult =
  SendResult | AnswerResult | StopResult | ForkResult | AttachResult | PlaceDraftResult | TakeDraftResult

export interface ChatRejection {
  status: 'rejected'
  reason: RejectionReason
  /** One sentence for the person. */
  message: string
  /** With "input_busy": what the agent's input box holds, if the chat may clear it. */
  draft?: string
}

export type RejectionReason =
  | 'empty'
  | 'too_large'
  | 'unknown_session'
  | 'not_running'
  | 'exited'
  | 'awaiting_input'
  | 'input_busy'
  | 'no_agent'
  | 'not_submitted'
  | 'conversation_changed'
  | 'revoked'
  | 'not_working'
  | 'not_stopped'
  | 'prompt_changed'
  | 'not_answerable'
  | 'bad_answer'
  | 'turn_changed'
  | 'no_conversation'
  | 'failed'
  | 'unreadable'
  /** The agent may have it all the same: the conversation tells. */
  | 'unseen'

/**
 * "queued": the message waits until the agent's turn is over. `terminalOpened`: the command has opened something in the agent's
 * terminal, which nobody could know before.
 */
export type SendResult = { status: 'sent'; terminalOpened?: string } | { status: 'queued' } | ChatRejection

export type AnswerResult = { status: 'answered' } | ChatRejection

export type StopResult = { status: 'stopped' } | ChatRejection

export type ForkResult =
  | {
      status: 'forked'
      sessionId: string
      name: string
      messageSent: boolean
      /** Why the first message did not go. */
      note?: string
    }
  | ChatRejection

/** The path is absolute: the agent reads the file there. */
export type AttachResult = { status: 'attached'; path: string } | ChatRejection

export type PlaceDraftResult =
  | { status: 'placed' }
  | {
      status: 'busy'
      /** What the agent's input box holds already, if that could be read. */
      draft?: string
    }
  | {
      status: 'refused'
      reason: Extract<
        RejectionReason,
        'empty' | 'too_large' | 'not_running' | 'awaiting_input' | 'no_agent' | 'revoked'
      >
    }
  | { status: 'unsupported' }

export type TakeDraftResult =
  | { status: 'moved'; text: string }
  | { status: 'empty' }
  | { status: 'left'; reason: 'kept' | 'several_lines' | 'not_cleared' }
  | { status: 'unsupported' }

/** A message that waited for the agent and can't go any more. */
export interface UnsentMessage {
  id: string
  text: string
  reason: UnsentReason
  /** One sentence for the person. */
  message: string
}

export type UnsentReason =
  'not_submitted' | 'left_input' | 'no_agent' | 'conversation_changed' | 'exited' | 'ended' | 'failed'
