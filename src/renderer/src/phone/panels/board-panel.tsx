/*
 * Shows the sessions in groups, with a count in the head, and passes a pressed one to onOpen. The
 * data comes from outside, and the panel only groups and counts it. The scroll position is kept in
 * the module, so it outlasts the component: pressing a row stores it, and the next board that has
 * rows takes it up and clears it.
 */
import { LayoutGrid, X } from 'lucide-react'
import { useLayoutEffect, useMemo, useRef } from 'react'
import type { PhoneSessionRow, PhoneSessionsResponse } from '../../../../shared/phone/sessions'
import { IconButton } from '../../ui/button'
import { computerWord } from '../../ui/mac'
import { listedSessions, phoneBoardGroups } from '../list/list-model'
import { SessionDot } from '../list/session-marks'
import { RowText } from '../list/session-row'
import styles from './board-panel.module.css'
import { Panel, PanelNote } from './panel'

interface PhoneBoardPanelProps {
  /** Null before the first answer. */
  data: PhoneSessionsResponse | null
  isOffline: boolean
  onClose(): void
  onOpen(session: PhoneSessionRow): void
}

/** Where it was when a session was opened from it: Back leads there. */
let leftAt = 0

/** The sessions by what they need. */
export default function PhoneBoardPanel({ data, isOffline, onClose, onOpen }: PhoneBoardPanelProps) {
  const groups = useMemo(() => (data ? phoneBoardGroups(data) : []), [data])
  // Null means no answer yet, 0 an answer without sessions; each has its own note below, and the
  // board itself needs at least one.
  const count = data && listedSessions(data).length
  const hasSessions = count !== null && count > 0
  const board = useRef<HTMLDivElement>(null)
  // The scrolling element exists only once there are sessions, so this waits for them and not just
  // for the mount. As a layout effect it scrolls before the browser paints, without a jump.
  // Clearing the position lets a board that was closed without opening a session start at the top.
  useLayoutEffect(() => {
    if (!hasSessions) return
    board.current!.scrollTop = leftAt
    leftAt = 0
  }, [hasSessions])
  const open = (session: PhoneSessionRow) => {
    // Read before onOpen, while the board is still on the page.
    leftAt = board.current!.scrollTop
    onOpen(session)
  }
  return (
    <Panel
      label="Board"
      head={
        <>
          <LayoutGrid size={20} />
          <h2>
            Board {count !== null && <small>{count === 1 ? '1 session' : `${count} sessions`}</small>}
            {isOffline && <small role="status"> · Reconnecting…</small>}
          </h2>
          <IconButton title="Close board" onClick={onClose}>
            <X size={22} />
          </IconButton>
        </>
      }
    >
      {count === null && <PanelNote>Reading…</PanelNote>}
      {count === 0 && <PanelNote>No sessions on the {computerWord}.</PanelNote>}
      {hasSessions && (
        <div ref={board} className={styles.board}>
          {groups.map(({ key, title, sessions }) => (
            <section key={key} className={styles.group} data-empty={sessions.length === 0 || undefined}>
              <h3>
                {title} <span>({sessions.length})</span>
              </h3>
              {sessions.map(session => (
                <button key={session.id} type="button" className={styles.row} onClick={() => open(session)}>
                  <span>
                    <SessionDot state={session.state} />
                  </span>
                  <RowText session={session} isOnBoard />
                </button>
              ))}
            </section>
          ))}
        </div>
      )}
    </Panel>
  )
}
