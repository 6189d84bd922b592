/*
 * Connects the chat layer of a session to the window's settings, relations and link handling, and
 * passes the rest on to the chat slot.
 */
import { threadSessionIds } from '../../../../shared/organisation/relations'
import { renameSessionById } from '../../model/edits/sessions'
import { useChatFontSize, useWindow } from '../../model/model'
import { useSessionRelations } from '../../model/pushed/session-relations'
import { isAgentSession, useAgentPendingVersion } from '../../model/session-view/agent-sessions'
import { SessionChatSlot } from '../../session-chat/session-chat-slot'
import { handleSessionLink } from '../show-sessions'
import type { SessionLayerProps } from '../slots'

/** A session's chat, with what it needs of the window. */
export function SessionChat({ session, visible }: SessionLayerProps) {
  useAgentPendingVersion()
  const settings = useWindow(model => model.settings)
  const relations = useSessionRelations()
  // The slot is drawn for sessions without an agent too, with enabled set to false. This return
  // has to stay unconditional, because useChatFontSize is a hook that is called among the props.
  return (
    <SessionChatSlot
      sessionId={session.id}
      visible={visible}
      enabled={isAgentSession(session)}
      fontSize={useChatFontSize()}
      preferences={settings.chat}
      onSessionLink={handleSessionLink}
      onRenameSession={renameSessionById}
      isThread={threadSessionIds(relations).has(session.id)}
    />
  )
}
