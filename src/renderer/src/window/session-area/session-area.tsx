import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { useWindow } from '../../model/model'
import { onScreenSessionKey } from '../../model/on-screen'
import { Boundary } from '../../ui/boundary'
import { Toast } from '../../ui/notices/toast'
import { OpenPages } from '../pages/page-tabs'
import { Slot } from '../slots'
import { DropCover } from '../split/drop-cover'
import { splitHeadersWide } from '../split/geometry'
import { SplitGrid } from '../split/split-grid'
import { EmptyState } from './empty-state'
import styles from './session-area.module.css'
import { SessionBox } from './session-box'

/** Every session's box, of which the ones on screen are visible. */
export function SessionArea() {
  const workspaces = useWindow(model => model.workspaces)
  const isRestored = useWindow(model => model.sessionsRestored)
  const isEmpty = useWindow(model => model.activeSessionId === null && model.splitLayout === null)
  const isBehindPage = useWindow(model => model.activePageId !== null)
  const notice = useWindow(model => model.sessionLinkNotice)

  // In an order that never changes: a box that moved within the page would lose its terminal's screen.
  const sessionIds = useMemo(
    () => workspaces.flatMap(workspace => workspace.sessions.map(session => session.id)).sort(),
    [workspaces],
  )
  // A start brings hundreds of them. Those on screen don't wait for the others, nor do the sidebar's rows.
  const onScreen = useWindow(onScreenSessionKey).split(',')
  const laterIds = useDeferredValue(useIsIdle() ? sessionIds : NONE)
  const boxIds = useMemo(() => new Set(laterIds), [laterIds])
  const area = useRef<HTMLDivElement>(null)
  const width = useWidth(area)
  const wide = useWindow(model => splitHeadersWide(width, model.splitLayout?.sessionIds.length ?? 0))
  return (
    <div ref={area} className={styles.area} data-wide-panes={wide}>
      <div className={styles.behindPages} inert={isBehindPage}>
        {sessionIds.map(
          id =>
            (boxIds.has(id) || onScreen.includes(id)) && (
              <Boundary key={id}>
                <SessionBox sessionId={id} />
              </Boundary>
            ),
        )}
        <SplitGrid wide={wide} />
        <Slot name="sessionArea" />
        {isRestored && isEmpty && <EmptyState />}
      </div>
      <OpenPages />
      <DropCover />
      {notice && (
        <Toast key={notice} tone="info" className={styles.notice}>
          {notice}
        </Toast>
      )}
    </div>
  )
}

const NONE: string[] = []
/** A busy page makes them all the same: their shells begin with them. */
const LONGEST_WAIT_MS = 500

/** Whether the page has had nothing else to do since this was drawn. */
function useIsIdle(): boolean {
  const [isIdle, setIdle] = useState(false)
  useEffect(() => {
    const request = requestIdleCallback(() => setIdle(true), { timeout: LONGEST_WAIT_MS })
    return () => cancelIdleCallback(request)
  }, [])
  return isIdle
}

function useWidth(element: React.RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0)
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width))
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element])
  return width
}
