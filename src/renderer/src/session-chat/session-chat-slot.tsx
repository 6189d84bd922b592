/*
 * Lays either the chat or a small notice over a session's terminal, depending on the session's
 * view mode and its peek. In chat mode the chat is drawn inside a boundary, whose fallback offers
 * the terminal. In the other mode a notice appears while a peek names the command that brought the
 * person there. Mode and peek live in the window's model, so the buttons here just change them and
 * the slot follows.
 */
import { MessageSquare, X } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ChatPreferences } from '../../../shared/conversation/preferences'
import { sessionLink } from '../../../shared/organisation/session-links'
import { forgetReturnedPrompt } from '../chat/hand-off/use-stopping'
import { isBrought } from '../model/session-view/input-focus'
import { setSessionPeek, useSessionPeek } from '../model/session-view/session-peeks'
import { showSessionTerminal } from '../model/session-view/show-session-terminal'
import { setSessionViewMode, useSessionViewMode } from '../model/session-view/view-modes'
import { activatePane } from '../model/split/split'
import { Boundary, FailedPlace } from '../ui/boundary'
import { Button, IconButton } from '../ui/button'
import { classes } from '../ui/classes'
import { laterPart } from '../ui/later-part'
import over from '../ui/over-session.module.css'
import { useChatKeys } from './chat-keys'
import { desktopTransport } from './desktop-transport'
import styles from './session-chat-slot.module.css'

/**
 * Asked for through a dynamic import; the string names the export to take from that module.
 */
const ChatView = laterPart(() => import('../chat/view/chat-view'), 'ChatView')

interface SessionChatSlotProps {
  sessionId: string
  /** The session is on screen. */
  visible: boolean
  /** An agent runs in it. */
  enabled: boolean
  fontSize: number
  preferences?: ChatPreferences
  onSessionLink(uri: string): void
  onRenameSession(sessionId: string, name: string): Promise<boolean>
  isThread?: boolean
}

/** An agent's session as a chat, over its terminal. */
export function SessionChatSlot({ sessionId, visible, enabled, ...props }: SessionChatSlotProps) {
  const mode = useSessionViewMode(sessionId)
  const command = useSessionPeek(sessionId)
  // Does its work on cleanup alone: when the slot unmounts or gets another session, with the id of
  // the old one. Being hidden doesn't trigger it, because the effect depends on the id and not on
  // visible.
  useEffect(() => () => forgetReturnedPrompt(sessionId), [sessionId])
  // Comes after the hooks, which have to run on each render. Hiding the session unmounts the chat,
  // so state held inside it is lost, while this slot stays mounted.
  if (!visible || !enabled) return null
  if (mode === 'chat') {
    return (
      <Boundary instead={<FailedChat sessionId={sessionId} />}>
        <Chat sessionId={sessionId} {...props} />
      </Boundary>
    )
  }
  // With no command nothing is drawn and the terminal is uncovered. Back to Chat changes the mode;
  // Keep Terminal clears the peek, so the notice goes and the mode stays.
  return command !== null && <OpenedFor sessionId={sessionId} command={command} />
}

function Chat({ sessionId, ...props }: Omit<SessionChatSlotProps, 'visible' | 'enabled'>) {
  // Asked once on mount and then kept, so a later change of isBrought doesn't alter who takes the
  // keyboard in a chat that is already open.
  const [takesKeyboard] = useState(() => !isBrought(sessionId))
  // The thread gets its terminal view first, then the link leads to it; the other way round it
  // could open with its old view.
  const openThreadTerminal = (childId: string, command?: string) => {
    showSessionTerminal(childId, command)
    props.onSessionLink(sessionLink(childId))
  }
  // Shortcuts mean the pane that was used last.
  const activate = () => activatePane(sessionId)
  // Listens in the capture phase, so the pane becomes active before handlers inside the chat run,
  // even if one of them stops the event.
  return (
    <div className={styles.chat} onPointerDownCapture={activate} onFocusCapture={activate}>
      <ChatView
        {...props}
        sessionId={sessionId}
        transport={desktopTransport}
        takesKeyboard={takesKeyboard}
        keys={useChatKeys()}
        onOpenTerminal={command => showSessionTerminal(sessionId, command)}
        onOpenSessionTerminal={openThreadTerminal}
      />
    </div>
  )
}

/**
 * Stands outside the failed chat, so it needs just the session's id to offer the terminal as a way
 * on.
 */
const FailedChat = ({ sessionId }: { sessionId: string }) => (
  <div className={styles.chat}>
    <FailedPlace title="This chat can’t be shown">
      <Button onClick={() => showSessionTerminal(sessionId)}>Show Terminal</Button>
    </FailedPlace>
  </div>
)

/** The person was in the chat; a command brought them to the terminal. */
const OpenedFor = ({ sessionId, command }: { sessionId: string; command: string }) => (
  <div className={classes(over.opened, styles.opened)} role="status">
    <span className="truncate">
      Opened for <code>{command}</code>
    </span>
    <Button
      size="small"
      icon={<MessageSquare size={14} />}
      onClick={() => setSessionViewMode(sessionId, 'chat')}
    >
      Back to Chat
    </Button>
    <IconButton
      size="small"
      title="Keep the terminal"
      aria-label="Keep Terminal"
      onClick={() => setSessionPeek(sessionId, null)}
    >
      <X size={14} />
    </IconButton>
  </div>
)
