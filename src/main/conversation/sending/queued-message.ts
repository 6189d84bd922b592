import type { ChatSender } from '../../../shared/conversation/chat-result'

/** A message that waits for the agent. */
export interface QueuedMessage {
  id: string
  text: string
  /** What ran in front of the terminal when it was written; null when that couldn't be told. */
  program: string | null
  /** The conversation that it was written in; null when none was known, or for one that is yet to be opened. */
  conversation: string | null
  /** Missing for this machine's own messages. */
  sender?: ChatSender | undefined
}

/** Whether whoever asked for something may still have it typed. */
export const mayType = (sender: ChatSender | undefined): boolean => sender?.allowed() !== false
