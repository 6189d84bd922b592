/*
 * Draws one session as a button on the board, with its name, its last line and the facts that the
 * display settings switch on. A press becomes a call of `onShow`, whose second argument says
 * whether to go to the session itself or to show it beside the board. The card keeps no state of
 * its own, and its memo compares props by identity, so callers have to pass the same objects for
 * as long as nothing has changed.
 */
import { Flag } from 'lucide-react'
import { type CSSProperties, type MouseEvent, memo } from 'react'
import { shortSessionId } from '../../../shared/organisation/board'
import type { BoardDisplay } from '../../../shared/organisation/board-display'
import { BoardAgentMark } from '../session-parts/agent-mark'
import type { BoardCardModel } from '../session-parts/card-model'
import { BOARD_STATE_LABELS, BoardStatusIcon } from '../session-parts/marks/board-status-icon'
import { PEEK_KEYS, pressActionOf } from '../session-parts/peek/press-action'
import { RemoteHostMark } from '../session-parts/remote-host-mark'
import { isMac } from '../ui/mac'
import styles from './board-card.module.css'

export const HOW_TO_OPEN = `Click to open it beside the Board · ${isMac ? '⌘ Click' : 'Ctrl+Click'} or Enter to go to the session · Right-click for its menu\n${PEEK_KEYS} opens it beside the Board, too`

/** Shows a session beside the board; with `go`, the session itself. */
export type ShowSession = (sessionId: string, go: boolean) => void

/**
 * Binds the session's id and leaves the reading of the press to `pressActionOf`. Only the answer
 * 'go' leads to the session; any other answer shows it beside the board.
 */
export const showOnPress = (sessionId: string, onShow: ShowSession) => (event: MouseEvent) =>
  onShow(sessionId, pressActionOf(event) === 'go')

interface BoardCardProps {
  card: BoardCardModel
  /**
   * A new object here draws every card again, even with equal values in it, so it is kept between
   * renders by whoever makes it.
   */
  display: BoardDisplay
  /** How far it stands below the first level of its lane. */
  depth?: number
  onShow: ShowSession
}

/** One session at a glance. It is drawn again only when something in it changes. */
export const BoardCard = memo(function BoardCard({ card, display, depth = 0, onShow }: BoardCardProps) {
  const { id, name, state, sub, leadName, tags, agent, templateId, remoteHost } = card
  // `data-board-card` carries the id by which the page finds this card again for its menu, for
  // scrolling and for the keyboard.
  return (
    <button
      type="button"
      className={styles.card}
      data-board-card={id}
      data-state={state}
      style={{ '--depth': depth } as CSSProperties}
      title={`${name} — ${BOARD_STATE_LABELS[state]}\n${HOW_TO_OPEN}`}
      onClick={showOnPress(id, onShow)}
    >
      <div className={styles.name}>
        {display.statusIcon && <BoardStatusIcon state={state} />}
        <div className="truncate">{name}</div>
        {remoteHost && <RemoteHostMark compact host={remoteHost} sessionId={id} cwd={card.remoteCwd} />}
      </div>
      <SessionLine card={card} isShown={display.lastLine} />
      <div className={styles.facts}>
        <div className={styles.texts}>
          {display.sessionId && <div className={styles.whole}>#{shortSessionId(id)}</div>}
          {display.leadName && leadName && (
            <div className={styles.lead}>
              <Flag size={12} color="var(--role-lead)" />
              <div className="truncate">{leadName}</div>
            </div>
          )}
          {display.subDone && sub && (
            <div className={styles.whole}>
              ↳ {sub.finished}/{sub.total}
            </div>
          )}
          {display.tags && tags.length > 0 && (
            <div className="truncate">{tags.map(tag => `#${tag}`).join(' ')}</div>
          )}
          {display.workspace && <div className="truncate">{card.workspaceName}</div>}
        </div>
        {(display.time || display.agentLogo) && (
          <div className={styles.end}>
            {display.time && card.ago}
            {display.agentLogo && <BoardAgentMark agent={agent} templateId={templateId} />}
          </div>
        )}
      </div>
    </button>
  )
})

interface SessionLineProps {
  card: BoardCardModel
  /** A question or an error is shown all the same. */
  isShown: boolean
}

export function SessionLine({ card: { line, lineKind }, isShown }: SessionLineProps) {
  // Only the kind 'line' obeys the setting. With `isShown` false, a `lineKind` of 'line' draws
  // nothing, while text of another kind still appears. An empty text leaves no element behind,
  // whatever its kind.
  if (line === '' || (lineKind === 'line' && !isShown)) return null
  return (
    <div className={`truncate ${styles.line}`} data-kind={lineKind}>
      {line}
    </div>
  )
}
