/*
 * Subscribes the window to the main process and turns what arrives into model changes, notices and
 * focus moves. A control API event first changes the model and then, in the main window, either
 * brings its session on screen or offers it in a toast. Bringing it only records a pending id; a
 * follower selects the session once the model holds it. Other windows keep just the list of
 * sessions they show.
 */
import type { AgentPending } from '../../../shared/agent-links'
import type { AgentStatusUpdate } from '../../../shared/agent-status'
import type { ControlApiSessionEvent } from '../../../shared/control-api/session-event'
import { findSession } from '../../../shared/records/lists'
import { openThreadOf } from '../chat/threads/open-threads'
import { applyChange } from '../model/during-load'
import { changeModel, follow, readModel } from '../model/model'
import { onScreenSessionIds, viewedPaneId, viewedSessionId } from '../model/on-screen'
import { conversationLinkChange, remoteConversationChange, sessionEventChange } from '../model/pushed-changes'
import { chooseSession, handleSelect } from '../model/select-session'
import { withStatusUpdates } from '../model/session-status'
import { setAgentPending } from '../model/session-view/agent-sessions'
import {
  duringLoss,
  focusSessionInput,
  isBrought,
  noteBroughtSession,
  showsChat,
} from '../model/session-view/input-focus'
import { setSessionPeek } from '../model/session-view/session-peeks'
import { setSessionViewMode } from '../model/session-view/view-modes'
import { useDocPanes } from '../model/split/doc-panes'
import { removeFromSplit } from '../model/split/split'
import { revealLoop } from '../model/tabs/loop-tab'
import { closePageTab } from '../model/tabs/page-tabs'
import { isAmongRows } from '../sidebar/sidebar-list'
import { dialogInFront, isCovered } from '../ui/layers/keyboard'
import { showHandoffNotice } from '../ui/notices/handoff-notice'
import { showToast } from '../ui/notices/toast'
import { isMainAppWindow, openedFor } from './window-mode'
import { followWriting, goOnFromGrid, isWriting } from './writing'
import { handleZoomKey } from './zoom-keys'

/** Keeps the model in step with what the main process and other surfaces change. */
export function followPushedEvents(): void {
  const { api } = window
  api.onControlApiSession(event => {
    // The name has to be read before the change is applied, as the session may be gone from the
    // model afterwards.
    const closed = event.type === 'closed' ? whatCloses(event.sessionId) : null
    duringLoss(() => applyChange(sessionEventChange(event)))
    if (isMainAppWindow) showForControlApi(event)
    // Phones say themselves whose they are.
    if (closed && event.type === 'closed' && !event.byPhone) {
      showToast({ tone: 'info', text: `An agent has closed “${closed}”.` })
    }
  })
  api.onCliSessionDetected(link => applyChange(conversationLinkChange(link)))
  api.onRemoteConversation(notice => applyChange(remoteConversationChange(notice)))
  const notePending = ({ sessionId, agent }: AgentPending) => setAgentPending(sessionId, agent)
  // Listening starts before the current ones are asked for, so none that comes up in between is
  // missed.
  api.onAgentPending(notePending)
  api
    .getPendingAgents()
    .then(pending => pending.forEach(notePending))
    .catch(error => console.error('Failed to read which agents wait for their first message:', error))
  api.onSessionRestoreBlocked(({ sessionId, message }) => showHandoffNotice(sessionId, message))
  api.onTerminalZoom(handleZoomKey)

  followWriting()
  if (isMainAppWindow) {
    api.onGridViewStateChanged((isOpen, ids) => {
      if (!isOpen) goOnFromGrid()
      changeModel({ gridViewSessionIds: isOpen ? ids : [] })
    })
    api.onPluginFrameCloseKey(closePluginFrame)
    api.onLoopShowPage(revealLoop)
  } else {
    // Starts with the sessions the window was opened for; later updates replace the whole list.
    changeModel({ gridViewSessionIds: openedFor })
    api.onGridSessionsUpdated(ids => changeModel({ gridViewSessionIds: ids }))
  }

  // Serves single updates and the snapshot alike.
  const noteStatuses = (updates: readonly AgentStatusUpdate[]) =>
    changeModel(({ sessionStatuses }) => ({ sessionStatuses: withStatusUpdates(sessionStatuses, updates) }))
  api.onAgentStatusUpdate(update => noteStatuses([update]))
  api
    .getAgentStatusSnapshot()
    .then(noteStatuses)
    .catch(error => console.error('Failed to read what the agents are doing:', error))

  // Runs the selection when the pending id and its session are both there, whichever came first.
  follow(sessionToShow, entry => {
    if (!entry) return
    // Cleared before selecting, so one request selects the session once.
    changeModel({ pendingFocusSessionId: null })
    handleSelect(entry.workspace, entry.session)
  })
}

/** The close key was pressed in a plugin's frame, which keeps its keys from this page. */
function closePluginFrame(): void {
  console.log('[plugin-frame-close] received')
  const model = readModel()
  const paneId = viewedPaneId(model)
  // A page lies in front of the split, so it is closed first. A pane goes only if it shows a
  // plugin.
  if (model.activePageId !== null) closePageTab(model.activePageId)
  else if (paneId !== null && useDocPanes.getState()[paneId]?.plugin) removeFromSplit([paneId])
}

/**
 * Undefined stands for no request and also for a session that hasn't reached the model yet; in
 * that case the request stays pending.
 */
const sessionToShow = ({ workspaces, pendingFocusSessionId }: ReturnType<typeof readModel>) =>
  pendingFocusSessionId === null ? undefined : findSession(workspaces, pendingFocusSessionId)

/** Whether the session may take the keyboard now that it is shown: in a split, only the active pane does. */
export const shouldFocusOnShow = (sessionId: string): boolean =>
  !isBrought(sessionId) && viewedSessionId(readModel()) === sessionId && !isAmongRows()

/** The name of a session that the person sees, as a thread beside its chat, too. */
function whatCloses(sessionId: string): string | undefined {
  const model = readModel()
  const shown = isMainAppWindow ? onScreenSessionIds(model) : model.gridViewSessionIds
  // A thread counts only while the session it belongs to shows its chat.
  const isShown = shown.some(id => id === sessionId || (showsChat(id) && openThreadOf(id) === sessionId))
  return isShown ? findSession(model.workspaces, sessionId)?.session.name : undefined
}

/** Who is writing, or has something open over the window, goes on, and turns to the session when they want to. */
function offerToShow({ workspaceId, sessionId }: ControlApiSessionEvent & { sessionId: string }): void {
  const name = findSession(readModel().workspaces, sessionId)?.session.name
  // No toast for a session that the model doesn't know or that is already in sight.
  if (name === undefined || onScreenSessionIds(readModel()).includes(sessionId)) return
  showToast({
    tone: 'info',
    text: `An agent has something to show in “${name}”.`,
    action: { label: 'Show Session', onPress: () => chooseSession(workspaceId, sessionId) },
  })
}

function showForControlApi(event: ControlApiSessionEvent): void {
  // A newly opened session is shown only if the event carries it and asks for focus.
  const isShown = event.type === 'focus' || (event.type === 'opened' && event.session && event.focus)
  if (!isShown) return
  // A request for the terminal counts as asked for, so it goes ahead even while the person is
  // writing.
  const isAskedFor = event.type === 'focus' && (event.isAskedFor || event.terminal !== undefined)
  const hasInHand = isCovered() || dialogInFront() || isWriting()
  if (hasInHand && !isAskedFor) offerToShow(event)
  else bringOnScreen(event)
}

/**
 * With a terminal request, the view is switched before the input is focused, so that the keyboard
 * goes to the terminal.
 */
function bringOnScreen(event: ControlApiSessionEvent & { sessionId: string }): void {
  const { sessionId } = event
  if (event.type === 'focus' && event.terminal) {
    setSessionViewMode(sessionId, 'terminal')
    if (event.terminal.command) setSessionPeek(sessionId, event.terminal.command)
    focusSessionInput(sessionId)
  }
  // Noted before the model changes, because `shouldFocusOnShow` refuses the keyboard to a brought
  // session and has to know by the time it is shown.
  noteBroughtSession(sessionId)
  changeModel({ pendingFocusSessionId: sessionId })
}
