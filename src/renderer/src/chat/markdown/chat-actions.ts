import { createContext, useContext } from 'react'
import type { OpenMode } from '../../../../shared/conversation/chat-transport'

/** What links inside a chat do. Outside a chat there are none, and only web links can be opened. */
export interface ChatActions {
  /** The target is a path as it was written, possibly with a line; the chat knows where relative ones start. */
  openPath(target: string, mode: OpenMode): void
  /** The tooltip of a link to that file. */
  openTitle(target: string): string
  /** False when the files lie on another machine. */
  canOpenPaths: boolean
  openSessionLink?(uri: string): void
}

export const ChatActionsContext = createContext<ChatActions | null>(null)

export const useChatActions = () => useContext(ChatActionsContext)
