import type { ReactNode } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { ChatPreferences } from '../../../../shared/conversation/preferences'
import type { HeardState } from '../reading/as-heard'

/** The chords of what a chat does, for its tooltips. */
export interface ChatKeys {
  find?: string
  onlyMine?: string
  hideAgents?: string
  dictation?: string
}

export interface ChatViewProps {
  sessionId: string
  transport: ChatTransport
  /** Shows the session's terminal, perhaps for a command that was typed there. */
  onOpenTerminal(command?: string): void
  /** In pixels. */
  fontSize?: number
  preferences?: ChatPreferences
  keys?: ChatKeys
  /** The device has a coarse pointer. */
  touch?: boolean
  readOnly?: boolean
  /** The line to the computer is broken, which the page says elsewhere. */
  isOffline?: boolean
  /** For a page that shows a conversation as it was until it is read again: what it knows of the agent meanwhile. */
  heard?: HeardState
  /** Back closes a picture that lies over everything. It is told how, and answers what goes back. */
  layOver?(close: () => void): () => void
  canOpenFiles?: boolean
  onSessionLink?(uri: string): void
  /** How many turns are read at first, and added by each wish for earlier ones. */
  turnPage?: number
  /** For a reply thread: only turns from then on are its own. */
  forkedAt?: number
  /** It stands beside the chat that it belongs to. */
  embedded?: boolean
  /** It stands beside another page. */
  inPanel?: boolean
  /** False when it came on screen without the person's doing. */
  takesKeyboard?: boolean
  placeholder?: string
  /** Shows the terminal of one of the session's threads. */
  onOpenSessionTerminal?(childId: string, command?: string): void
  onRenameSession?(sessionId: string, name: string): Promise<boolean>
  /** The session is a reply thread. */
  isThread?: boolean
  /** Stands above the first turn. */
  lead?: ReactNode
  /** Shows threads as sessions instead of beside the chat. */
  onOpenThreadSession?(childId: string): void
}
