import { memo } from 'react'
import { findSession } from '../../../../shared/records/lists'
import { useWindow } from '../../model/model'
import { onScreenSessionIds } from '../../model/on-screen'
import { resumeCommandFor } from '../../model/session-view/resume-command'
import { TerminalView } from '../../terminal/terminal-view'
import { handleObservedStatus } from '../observed-status'
import { shouldFocusOnShow } from '../pushed-events'
import { handleSessionLink } from '../show-sessions'
import { SessionLayers } from '../slots'
import styles from './session-box.module.css'

/**
 * A session's place in the window: its terminal and what is laid over it. It lives as long as the session and keeps
 * its size while it can't be seen, so that showing it again is a matter of one frame.
 */
export const SessionBox = memo(function SessionBox({ sessionId }: { sessionId: string }) {
  const session = useWindow(model => findSession(model.workspaces, sessionId)?.session)
  const workspaceId = useWindow(model => findSession(model.workspaces, sessionId)?.workspace.id)
  const visible = useWindow(model => onScreenSessionIds(model).includes(sessionId))
  const fontSize = useWindow(model => model.terminalFontSize)
  const settings = useWindow(model => model.settings)
  if (!session || !workspaceId) return null

  return (
    <section
      className={styles.box}
      data-session-id={sessionId}
      data-visible={visible}
      aria-label={session.name}
    >
      <TerminalView
        id={sessionId}
        cwd={session.cwd}
        visible={visible}
        shouldFocusOnShow={() => shouldFocusOnShow(sessionId)}
        onSessionStatusChange={handleObservedStatus}
        fontSize={fontSize}
        fontFamily={settings.terminalFontFamily}
        initialCommand={session.initialCommand}
        resumeCommand={session.remote ? null : resumeCommandFor(session)}
        remote={session.remote !== undefined}
        workspaceId={workspaceId}
        shell={settings.defaultShell}
        keyboardSettings={settings.keyboard}
        hooksSettings={settings.hooks}
        fileLinksEnabled={settings.terminalFileLinks ?? true}
        onSessionLink={handleSessionLink}
        linkSchemes={settings.terminalLinkSchemes}
      />
      {visible && session.aiControl && <div className={styles.aiLine} />}
      <SessionLayers session={session} workspaceId={workspaceId} visible={visible} />
    </section>
  )
})
