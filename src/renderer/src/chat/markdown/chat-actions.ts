import { createContext, useContext } from 'react'
import type { ChatTransport, OpenMode } from '../../../../shared/conversation/chat-transport'

/** One picture that a chat draws. */
export interface ChatImage {
  /** Fetches it. */
  ref: string
  media_type: string
}

/**
 * What the parts of a chat need to act, however deep in it they are drawn. Outside a chat there are none: only web links
 * can be opened there.
 */
export interface ChatActions {
  sessionId: string
  transport: ChatTransport
  /** The target is a path as it was written, possibly with a line; the chat knows where relative ones start. */
  openPath(target: string, mode: OpenMode): void
  /** A path as it was written, without an @ that only mentions the file. */
  fileOf(target: string): string
  /** The tooltip of a link to that file. */
  openTitle(target: string): string
  /** False when the files lie on another machine. */
  canOpenPaths: boolean
  openSessionLink?(uri: string): void
  /** Shows pictures in full size, beginning with one of them. */
  openGallery(images: readonly ChatImage[], index: number): void
}

export const ChatActionsContext = createContext<ChatActions | null>(null)

export const useChatActions = () => useContext(ChatActionsContext)
