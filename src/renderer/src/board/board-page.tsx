/*
 * Puts the board together: it holds the filter, the grouping and the id of the session shown
 * beside the board, and hands the results of `useBoard` to lanes or columns. Cards report presses
 * through `show`, which either opens the panel or leaves for the session. The menu, scrolling and
 * the keyboard don't go through React props but find a session's element by its data attributes,
 * in `sessionOf` and `find`. Grouping and display settings live in local storage as well as in
 * state, and each change writes both.
 */
import { Columns3 } from 'lucide-react'
import {
  type MouseEvent,
  useCallback,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { EMPTY_BOARD_FILTER, isFilterActive } from '../../../shared/organisation/board'
import {
  type BoardDisplay,
  type BoardGroup,
  boardDisplayStorageKey,
  defaultBoardDisplay,
  parseBoardDisplay,
  parseBoardGroup,
} from '../../../shared/organisation/board-display'
import { BOARD_TAB_ID } from '../../../shared/organisation/page-tab-ids'
import { requestPageSessionMenu } from '../session-parts/menu/page-session-menu'
import { SessionPeekPanel } from '../session-parts/peek/session-peek-panel'
import { usePeekedSession } from '../session-parts/peek/use-peeked-session'
import { menuPointOf } from '../ui/layers/menu-point'
import { readStorage, writeStorage } from '../ui/local-storage'
import { Page, type PageProps } from '../ui/page/page'
import { useKeptKeyboard } from '../ui/rows/kept-keyboard'
import type { ShowSession } from './board-card'
import styles from './board-page.module.css'
import { BoardToolbar, StatePills } from './board-toolbar'
import { LeadLanes } from './lead-lanes'
import { StatusColumns } from './status-columns'
import { useBoard } from './use-board'

/** What stands for a session, each with its id. */
const SESSION_MARKS = ['data-board-card', 'data-board-lane-head', 'data-board-chief'] as const
const SESSION_TARGET = SESSION_MARKS.map(mark => `[${mark}]`).join()

/**
 * Climbs from the element to the nearest one that stands for a session, so a press on a tag or an
 * icon inside a card counts for that card. `getAttribute` answers null for the marks an element
 * lacks, hence the search for the first that is not null. Outside of any session the result is
 * null.
 */
const sessionOf = (element: Element): string | null | undefined => {
  const target = element.closest(SESSION_TARGET)
  return target && SESSION_MARKS.map(mark => target.getAttribute(mark)).find(id => id !== null)
}

/** Every session as a card. */
export function BoardPage(props: PageProps) {
  const { active, onShowSessions } = props
  const [filter, setFilter] = useState(EMPTY_BOARD_FILTER)
  const { group, display, ...view } = useBoardView()
  const { isReady, entries, cards, peeks, counts, agentCounts, lanes, columns } = useBoard(active, filter)
  const body = useRef<HTMLDivElement>(null)
  const [peekedId, setPeekedId] = usePeekedSession(BOARD_TAB_ID, active, id => entries.has(id))

  // Kept the same between renders because it reaches the memoized cards; a new function each time
  // would draw them all again.
  const show = useCallback<ShowSession>(
    (id, go) => {
      // Going to the session closes the panel first, so it is not still open on return.
      setPeekedId(go ? null : id)
      if (go) onShowSessions([id])
    },
    [setPeekedId, onShowSessions],
  )
  // Looks only inside this page's body. The id is escaped because it stands within a quoted
  // selector. Nothing is found for a session that is filtered out or whose card `CardStack` has
  // not drawn yet, so callers use `?.`.
  const find = (sessionId: string) => {
    const target = SESSION_MARKS.map(mark => `[${mark}="${CSS.escape(sessionId)}"]`).join()
    return body.current?.querySelector<HTMLElement>(target)
  }
  // An effect event, so the effect below runs when `peekedId` changes and not whenever `find` is
  // made anew. 'nearest' leaves a card that is already in full view where it is.
  const showCard = useEffectEvent((sessionId: string) =>
    find(sessionId)?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
  )
  // The panel beside it takes room from the board.
  useLayoutEffect(() => {
    if (peekedId !== null) showCard(peekedId)
  }, [peekedId])
  const closePeek = () => {
    if (peekedId === null) return
    setPeekedId(null)
    // `peekedId` is still the old id in this closure, though the state has just been cleared. The
    // focus waits for the next frame, when the panel is gone, and returns to the card it belonged
    // to.
    requestAnimationFrame(() => find(peekedId)?.focus())
  }
  // A session that changes its column has a new card there.
  const keyboard = useKeptKeyboard(focused => {
    // The id is read now, from the element that has the focus; the returned function searches anew
    // when it is called, and so finds the card in its new place.
    const sessionId = sessionOf(focused)
    return () => (sessionId ? find(sessionId) : null)
  })
  const openMenu = (event: MouseEvent) => {
    const sessionId = sessionOf(event.target as Element)
    if (sessionId) requestPageSessionMenu({ ...menuPointOf(event), sessionId })
  }

  // In lanes the lead is already named by the lane, so its name is left off the cards whatever the
  // setting says. The memo keeps one object per `display`, which the cards' own memo depends on.
  const laneDisplay = useMemo(() => ({ ...display, leadName: false }), [display])
  const common = { cards, filtered: isFilterActive(filter), onShow: show }
  // A session that has left `entries` gives undefined, and the panel is not drawn even if its id
  // is still set. For one that is there, `cards` must hold a card, since its state is read below
  // without a check.
  const peeked = peekedId === null ? undefined : entries.get(peekedId)
  return (
    <Page
      icon={<Columns3 size={16} />}
      title="Board"
      data-board-page
      beside={
        <>
          <span className={styles.total}>{entries.size}</span>
          <StatePills counts={counts} filter={filter} onFilter={setFilter} />
        </>
      }
      actions={
        <BoardToolbar
          filter={filter}
          onFilter={setFilter}
          group={group}
          display={display}
          agentCounts={agentCounts}
          {...view}
        />
      }
      {...props}
      onBack={closePeek}
      onContextMenu={openMenu}
    >
      <div ref={body} className={styles.row} {...keyboard}>
        <div className={styles.board}>
          {!isReady && <p className={styles.empty}>Loading…</p>}
          {isReady && group === 'lead' && <LeadLanes board={lanes} display={laneDisplay} {...common} />}
          {isReady && group === 'status' && <StatusColumns columns={columns} display={display} {...common} />}
        </div>
        {peeked && active && (
          <SessionPeekPanel
            session={peeked.session}
            state={cards.get(peeked.session.id)!.state}
            lastOutputAt={peeks.get(peeked.session.id)?.lastOutputAt}
            onClose={closePeek}
            onGoToSession={id => show(id, true)}
          />
        )}
      </div>
    </Page>
  )
}

const GROUP_KEY = 'board-group'

const readDisplay = (group: BoardGroup) =>
  parseBoardDisplay(readStorage(boardDisplayStorageKey(group)), group)

/** How the person likes to see the board. Each grouping has cards of its own kind. */
function useBoardView() {
  const [group, setGroup] = useState(() => parseBoardGroup(readStorage(GROUP_KEY)))
  const [display, setDisplay] = useState(() => readDisplay(group))
  return {
    group,
    display,
    onGroup(next: BoardGroup) {
      writeStorage(GROUP_KEY, next)
      setGroup(next)
      // Reads with `next`, because `group` is still the old one in this closure. Both states
      // change in the same render, so no grouping is drawn with the settings of the other.
      setDisplay(readDisplay(next))
    },
    onToggleDisplay(key: keyof BoardDisplay) {
      const next = { ...display, [key]: !display[key] }
      writeStorage(boardDisplayStorageKey(group), JSON.stringify(next))
      setDisplay(next)
    },
    onResetDisplay() {
      writeStorage(boardDisplayStorageKey(group), null)
      // Set directly, since storage is read only at the first render and when the grouping
      // changes.
      setDisplay(defaultBoardDisplay(group))
    },
  }
}
