import { findSession } from '../../../shared/records/lists'
import { carryDraft } from '../chat/hand-off/carry-draft'
import { readModel } from '../model/model'
import { isAgentSession } from '../model/session-view/agent-sessions'
import { focusSessionInput } from '../model/session-view/input-focus'
import {
  getSessionViewMode,
  type SessionViewMode,
  setSessionViewMode,
} from '../model/session-view/view-modes'
import { desktopTransport } from './desktop-transport'

/** Turns a session to its chat or to its terminal, with the words that the person was writing. */
export function switchSessionView(sessionId: string, next: SessionViewMode): void {
  const current = getSessionViewMode(sessionId)
  setSessionViewMode(sessionId, next)
  carryDraft(desktopTransport, sessionId, current, next)
}

/** Only sessions of agents have a chat. */
export function toggleChatView(sessionId: string): void {
  if (!isAgentSession(findSession(readModel().workspaces, sessionId)?.session)) return
  switchSessionView(sessionId, getSessionViewMode(sessionId) === 'chat' ? 'terminal' : 'chat')
  focusSessionInput(sessionId)
}
