import { useMemo } from 'react'
import { useWindow } from '../../model/model'
import { onScreenSessionIds } from '../../model/on-screen'
import { Toast } from '../../ui/notices/toast'
import { Slot } from '../slots'
import { EmptyState } from './empty-state'
import styles from './session-area.module.css'
import { SessionBox } from './session-box'

/** Every session's box, of which the ones on screen are visible. */
export function SessionArea() {
  const workspaces = useWindow(model => model.workspaces)
  const isRestored = useWindow(model => model.sessionsRestored)
  const isEmpty = useWindow(model => onScreenSessionIds(model).length === 0)
  const notice = useWindow(model => model.sessionLinkNotice)

  // In an order that never changes: a box that moved within the page would lose its terminal's screen.
  const sessionIds = useMemo(
    () => workspaces.flatMap(workspace => workspace.sessions.map(session => session.id)).sort(),
    [workspaces],
  )
  return (
    <div className={styles.area}>
      {sessionIds.map(id => (
        <SessionBox key={id} sessionId={id} />
      ))}
      <Slot name="sessionArea" />
      {isRestored && isEmpty && <EmptyState />}
      {notice && (
        <Toast key={notice} tone="info" className={styles.notice}>
          {notice}
        </Toast>
      )}
    </div>
  )
}
