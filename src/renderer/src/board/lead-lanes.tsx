/*
 * Draws the board as lanes: a row for each chief on top, then a lane per lead, a lane per chief
 * for the sessions straight under it, and one last lane for loose sessions. The board supplies ids
 * in their order, and `cards` turns an id into what is drawn. A lane's head is a button that opens
 * the lead itself and sums up the states of its members, while the stack beneath holds the cards
 * that the board placed there. Nothing here keeps state; presses go out through `onShow`.
 */
import { Crown, Flag } from 'lucide-react'
import type { CSSProperties } from 'react'
import { type BoardState, type LeadBoard, shortSessionId } from '../../../shared/organisation/board'
import type { BoardDisplay } from '../../../shared/organisation/board-display'
import type { BoardCardModel, BoardCards } from '../session-parts/card-model'
import { BoardStatusIcon } from '../session-parts/marks/board-status-icon'
import { HOW_TO_OPEN, SessionLine, type ShowSession, showOnPress } from './board-card'
import styles from './board-page.module.css'
import { CardStack } from './card-stack'
import { Lane, Lanes, LaneTitle } from './lanes'

interface LeadLanesProps {
  board: LeadBoard
  /**
   * Needs an entry for each chief and each lane's lead, since those are looked up with `!` and
   * their fields are read at once.
   */
  cards: BoardCards
  display: BoardDisplay
  filtered: boolean
  onShow: ShowSession
}

/** A lane for each session that leads others. Those above the leads stand over the lanes. */
export function LeadLanes({ board, filtered, ...props }: LeadLanesProps) {
  // The rest holds just `cards`, `display` and `onShow`, so it can be spread into each `CardStack`
  // while `board` and `filtered` stay here.
  const { cards, display, onShow } = props
  const { chiefs, lanes, direct, loose } = board
  return (
    <>
      {chiefs.length > 0 && (
        <div className={styles.chiefs}>
          {chiefs.map(id => (
            <ChiefRow key={id} card={cards.get(id)!} display={display} onShow={onShow} />
          ))}
        </div>
      )}
      <Lanes count={lanes.length + direct.length + Math.min(loose.length, 1)} filtered={filtered}>
        {lanes.map(lane => (
          <Lane
            key={lane.leadId}
            head={
              <Header
                card={cards.get(lane.leadId)!}
                members={lane.members}
                display={display}
                stateOf={id => cards.get(id)?.state ?? 'idle'}
                onShow={onShow}
              />
            }
          >
            {lane.members.length === 0 ? (
              <NoSessions leadId={lane.leadId} display={display} />
            ) : (
              <CardStack placed={lane.cards} {...props} />
            )}
          </Lane>
        ))}
        {direct.map(({ chiefId, ids }) => {
          // A missing card doesn't break this heading: it then reads "Under this session".
          const name = cards.get(chiefId)?.name ?? 'this session'
          return (
            <Lane
              key={chiefId}
              head={
                <LaneTitle
                  title={`Sessions straight under ${name} that opened none of their own`}
                  icon={<Crown size={14} className={styles.faded} />}
                  count={ids.length}
                >
                  Under {name}
                </LaneTitle>
              }
            >
              <CardStack placed={ids} {...props} />
            </Lane>
          )
        })}
        {loose.length > 0 && (
          <Lane head={<LaneTitle count={loose.length}>Not in a tree</LaneTitle>}>
            <CardStack placed={loose} {...props} />
          </Lane>
        )}
      </Lanes>
    </>
  )
}

/**
 * Stands in for the stack when a lead has no members at all. A lane whose members were merely
 * filtered out still has a non-empty `members`, so it gets an empty stack instead. The id is shown
 * here because the head prints it in its counts line, which needs members.
 */
const NoSessions = ({ leadId, display }: { leadId: string; display: BoardDisplay }) => (
  <p className={styles.noSessions}>
    No sessions yet
    {display.sessionId && <span>#{shortSessionId(leadId)}</span>}
  </p>
)

/**
 * An idle session counts as finished alongside a done one, and so does a member without a card,
 * which `stateOf` calls idle.
 */
const FINISHED: readonly BoardState[] = ['done', 'idle']
/** The parts of the bar in a lane's head, from the left. */
const BAR = [
  { state: 'done', holds: FINISHED },
  { state: 'waiting', holds: ['waiting'] },
  { state: 'error', holds: ['error'] },
  { state: 'working', holds: ['working'] },
] as const satisfies readonly { state: BoardState; holds: readonly BoardState[] }[]

interface HeaderProps {
  card: BoardCardModel
  /** All below the lead, whatever the filter leaves. */
  members: readonly string[]
  display: BoardDisplay
  stateOf(sessionId: string): BoardState
  onShow: ShowSession
}

function Header({ card, members, display, stateOf, onShow }: HeaderProps) {
  const { id, name, state } = card
  // Members that are done, idle, waiting and working give counts of 2, 1, 0 and 1, in the order of
  // `BAR`. The inner `state` and `id` hide those of the card.
  const shares = BAR.map(({ state, holds }) => ({
    state,
    count: members.filter(id => (holds as readonly BoardState[]).includes(stateOf(id))).length,
  }))
  // Taken by position, so a change to the order of `BAR` has to be made here too. The fourth
  // count, working, gets no words and shows in the bar alone.
  const [finished, waiting, failed] = shares.map(({ count }) => count)
  // Without members the bar would be empty and the counts would read "0/0 finished", so both are
  // left out.
  const hasMembers = members.length > 0
  return (
    <button
      type="button"
      className={styles.laneHead}
      data-board-lane-head={id}
      data-state={state}
      title={`${name}\n${HOW_TO_OPEN}`}
      onClick={showOnPress(id, onShow)}
    >
      <span className={styles.laneName}>
        {display.statusIcon && <BoardStatusIcon state={state} />}
        <Flag size={13} color="var(--role-lead)" />
        <span className="truncate">{name}</span>
      </span>
      <SessionLine card={card} isShown={display.lastLine} />
      {display.progressBar && hasMembers && (
        <span className={styles.share}>
          {shares.map(
            ({ state, count }) =>
              count > 0 && <i key={state} data-state={state} style={{ '--count': count } as CSSProperties} />,
          )}
        </span>
      )}
      {display.counts && hasMembers && (
        <span className={styles.counts}>
          <span>
            {finished}/{members.length} finished
          </span>
          {waiting! > 0 && <span data-state="waiting">{waiting} waiting</span>}
          {failed! > 0 && <span data-state="error">{failed} error</span>}
          {display.sessionId && <span className={styles.end}>#{shortSessionId(id)}</span>}
        </span>
      )}
    </button>
  )
}

interface ChiefRowProps {
  card: BoardCardModel
  display: BoardDisplay
  onShow: ShowSession
}

function ChiefRow({ card, display, onShow }: ChiefRowProps) {
  const { id, name, state, line, lineKind, ago } = card
  return (
    <button
      type="button"
      className={styles.chief}
      data-board-chief={id}
      title={`${name}\n${HOW_TO_OPEN}`}
      onClick={showOnPress(id, onShow)}
    >
      {display.statusIcon && <BoardStatusIcon state={state} />}
      <Crown size={14} color="var(--role-lead)" />
      <strong className="truncate">{name}</strong>
      <span className={`truncate ${styles.chiefLine}`} data-asks={lineKind === 'question'}>
        {line}
      </span>
      {display.time && <span className={styles.ago}>{ago}</span>}
    </button>
  )
}
