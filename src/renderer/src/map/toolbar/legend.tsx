/*
 * Explains the marks of the map: a dot for each board state, then a short sample line for each
 * kind of edge. Three of the four kinds are shown at a time, depending on whether a session is in
 * the middle.
 */
import type { BoardState } from '../../../../shared/organisation/board'
import type { MapEdgeKind } from '../../../../shared/organisation/map'
import { BOARD_STATE_LABELS } from '../../session-parts/marks/board-status-icon'
import styles from './toolbar.module.css'

/**
 * Sets the order of the dots. The state's own word is the visible text, and the label from
 * `BOARD_STATE_LABELS` is only its tooltip.
 */
const STATES: readonly BoardState[] = ['waiting', 'error', 'done', 'working', 'idle']

const LEGEND: Readonly<Record<MapEdgeKind, { label: string; hint: string; dash?: string }>> = {
  opened: { label: 'opened', hint: 'Its agent opened that session, or started working in it' },
  hand: {
    label: 'added by hand',
    hint: 'Dragged onto a session in the sidebar, or added in the list',
    dash: '4 3',
  },
  beside: {
    label: 'beside',
    hint: 'Under the same session as the one in the middle',
    dash: '3 3',
  },
  aside: {
    label: 'set aside',
    hint: 'Opened it, but a session added by hand took the place above it',
    dash: '1.5 3',
  },
}

/** What the dots and the lines mean. */
export function MapLegend({ isAround }: { isAround: boolean }) {
  // `beside` is described relative to the session in the middle, so it is listed only when there
  // is one. Without one, `aside` takes its place.
  const kinds = ['opened', 'hand', isAround ? 'beside' : 'aside'] as const
  return (
    <div className={styles.legend} data-around={isAround}>
      {STATES.map(state => (
        <span key={state} className={styles.entry} data-state={state} title={BOARD_STATE_LABELS[state]}>
          <i />
          {state}
        </span>
      ))}
      {kinds.map(kind => {
        // Without a `dash` the line is solid. The sample is 18 units long, so `4 3` draws dashes
        // at 0–4, 7–11 and 14–18, and `1.5 3` draws four short ones that start at 0, 4.5, 9 and
        // 13.5.
        const { label, hint, dash } = LEGEND[kind]
        return (
          <span key={kind} className={styles.entry} title={hint}>
            <svg
              width="18"
              height="2"
              stroke={kind === 'hand' ? 'var(--by-hand)' : 'currentColor'}
              strokeWidth="1.5"
              aria-hidden="true"
            >
              <path d="M0 1h18" strokeDasharray={dash} />
            </svg>
            {label}
          </span>
        )
      })}
    </div>
  )
}
