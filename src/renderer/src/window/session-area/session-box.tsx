/*
 * Draws one session's box: the terminal, the layers over it, the bar for a remote connection and
 * the cover for a session that the grid window has. The box reads all it needs from the window
 * model by the session's id, and works out from that whether it is on screen, in the grid, in chat
 * or behind a page. These states are passed down as props, while the terminal stays mounted
 * through all of them. Status and focus go the other way, through callbacks, to the main process
 * and the split.
 */
import { LayoutGrid } from 'lucide-react'
import { memo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { AgentStatus } from '../../../../shared/agent-status'
import { findSession } from '../../../../shared/records/lists'
import { remoteHostLabel } from '../../../../shared/remote/host-name'
import { useWindow, type WindowModel } from '../../model/model'
import { onScreenSessionIds } from '../../model/on-screen'
import { isAgentSession, useAgentPendingVersion } from '../../model/session-view/agent-sessions'
import { showsChat } from '../../model/session-view/input-focus'
import { useSessionViewMode } from '../../model/session-view/view-modes'
import { activatePane } from '../../model/split/split'
import { toggleChatView } from '../../session-chat/switch-session-view'
import { useShortcutKeys } from '../../shortcuts/active-shortcuts'
import { TerminalView } from '../../terminal/terminal-view'
import over from '../../ui/over-session.module.css'
import { shouldFocusOnShow } from '../pushed-events'
import { handleSessionLink } from '../show-sessions'
import { SessionLayers } from '../slots'
import { paneInsets } from '../split/geometry'
import { RemoteConnectionBar } from './remote-connection-bar'
import styles from './session-box.module.css'

/**
 * A session's place in the window: its terminal and what is laid over it. It lives as long as the session and keeps
 * its size while it can't be seen, so that showing it again is a matter of one frame.
 */
export const SessionBox = memo(function SessionBox({ sessionId }: { sessionId: string }) {
  // Looked up by id on each change of the model; undefined once the session is gone from it, and
  // then the box draws nothing.
  const session = useWindow(model => findSession(model.workspaces, sessionId)?.session)
  const workspaceId = useWindow(model => findSession(model.workspaces, sessionId)?.workspace.id)
  // paneOf builds a new object on each call. useShallow compares the fields instead, so that an
  // unchanged place doesn't count as a change and draw the box again.
  const pane = useWindow(useShallow(model => paneOf(model, sessionId)))
  const isShown = useWindow(model => onScreenSessionIds(model).includes(sessionId))
  // A page in front doesn't make the session invisible: it only counts as covered, and the
  // terminal keeps visible as it was.
  const isBehindPage = useWindow(model => isShown && model.activePageId !== null)
  const isInGrid = useWindow(model => model.gridViewSessionIds.includes(sessionId))
  // Narrower than isShown. A session that is on screen here and also in the grid window keeps its
  // box, but its terminal and layers are told they are not visible, and GridCover is drawn
  // instead.
  const visible = isShown && !isInGrid
  const mode = useSessionViewMode(sessionId)
  useAgentPendingVersion()
  const fontSize = useWindow(model => model.terminalFontSize)
  const settings = useWindow(model => model.settings)
  const wayOut = useShortcutKeys()('searchSessions')
  // Has to stay below the hooks: React needs the same ones to run in each render, also in the one
  // where the session has just gone.
  if (!session || !workspaceId) return null
  // The chat mode alone is not enough, as it counts only for an agent session. When true, the
  // terminal is covered, and the remote connection bar gets a button that leads back to it.
  const isInChat = mode === 'chat' && isAgentSession(session)

  return (
    <section
      className={styles.box}
      data-session-id={sessionId}
      data-visible={isShown}
      style={pane}
      aria-label={session.name}
    >
      <TerminalView
        id={sessionId}
        cwd={session.cwd}
        remoteHost={session.remote && remoteHostLabel(session.remote.host)}
        visible={visible}
        wayOut={wayOut}
        shouldFocusOnShow={() => shouldFocusOnShow(sessionId) && !showsChat(sessionId)}
        onSessionStatusChange={reportStatus}
        onFocus={activatePane}
        fontSize={fontSize}
        fontFamily={settings.terminalFontFamily}
        shell={settings.defaultShell}
        keyboardSettings={settings.keyboard}
        hooksSettings={settings.hooks}
        fileLinksEnabled={settings.terminalFileLinks ?? true}
        disablePtyResize={isInGrid}
        onSessionLink={handleSessionLink}
        linkSchemes={settings.terminalLinkSchemes}
        isCovered={isInGrid || isInChat || isBehindPage}
      />
      {visible && session.aiControl && <div className={styles.aiLine} />}
      <SessionLayers session={session} workspaceId={workspaceId} visible={visible} />
      {visible && session.remote && (
        <div className={over.connection}>
          <RemoteConnectionBar
            sessionId={sessionId}
            host={session.remote.host}
            onShowTerminal={isInChat ? () => toggleChatView(sessionId) : undefined}
          />
        </div>
      )}
      {isShown && isInGrid && <GridCover />}
    </section>
  )
})

/** The main process weighs it against all else that tells, and says what the session shows. */
const reportStatus = (sessionId: string, status: AgentStatus) =>
  window.api.reportObservedStatus(sessionId, status, 'heuristic')

/** A pane's place, below its header; nothing while the box has the whole area. */
function paneOf({ splitLayout }: WindowModel, sessionId: string) {
  // Without a split, or for a session that isn't part of it, this is -1 and the box gets no inline
  // style.
  const index = splitLayout?.sessionIds.indexOf(sessionId) ?? -1
  if (index < 0) return undefined
  // An index of 0 or more can only come from an existing layout, which is why the assertion holds.
  const insets = paneInsets(splitLayout!.sessionIds.length, index)
  // The top after the spread replaces the one from the insets. An inset of 50% becomes calc(50% +
  // var(--pane-header-height)), which leaves the header's strip free; the other sides stay as they
  // are.
  return { ...insets, top: `calc(${insets.top} + var(--pane-header-height))` }
}

/** The grid window decides the size of the terminal while it shows it. */
const GridCover = () => (
  <div className={styles.gridCover}>
    <LayoutGrid size={48} strokeWidth={1.25} />
    <p>Viewing in Grid Window</p>
    <p>Close Grid Window to view here</p>
  </div>
)
