/*
 * Shows one session's chat inside a page and leaves the way to other sessions to that page through
 * onGoToSession. Both followed links and requests for the terminal end there, with a session id.
 */
import { threadForkedAt } from '../../../shared/organisation/relations'
import { parseSessionLink, resolveSessionLink } from '../../../shared/organisation/session-links'
import { ChatView } from '../chat/view/chat-view'
import { readModel, useChatFontSize, useWindow } from '../model/model'
import { useSessionRelations } from '../model/pushed/session-relations'
import { showSessionTerminal } from '../model/session-view/show-session-terminal'
import { useChatKeys } from './chat-keys'
import { desktopTransport } from './desktop-transport'

interface PeekChatProps {
  sessionId: string
  onGoToSession(sessionId: string): void
}

/** A session's chat beside a page that shows many sessions. */
export function PeekChat({ sessionId, onGoToSession }: PeekChatProps) {
  const preferences = useWindow(model => model.settings.chat)
  const followLink = (uri: string) => {
    // A link can stand for several sessions; the first is taken. One that can't be parsed or
    // matches nothing leaves the page as it is.
    const { sessions } = resolveSessionLink(parseSessionLink(uri) ?? [], readModel().workspaces)
    if (sessions[0]) onGoToSession(sessions[0].session.id)
  }
  // Null means that the session isn't a thread; it becomes undefined for the chat view.
  const forkedAt = threadForkedAt(useSessionRelations(), sessionId)
  return (
    <ChatView
      sessionId={sessionId}
      transport={desktopTransport}
      inPanel
      isThread={forkedAt !== null}
      forkedAt={forkedAt ?? undefined}
      fontSize={useChatFontSize()}
      preferences={preferences}
      keys={useChatKeys()}
      onSessionLink={followLink}
      onOpenTerminal={command => {
        // Asks for the terminal before going there, so the session already has that view when it
        // opens.
        showSessionTerminal(sessionId, command)
        onGoToSession(sessionId)
      }}
    />
  )
}
