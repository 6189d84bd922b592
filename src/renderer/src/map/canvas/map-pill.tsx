import { type MouseEvent, memo } from 'react'
import type { BoardState } from '../../../../shared/organisation/board'
import { remoteHostLabel } from '../../../../shared/remote/host-name'
import { BOARD_STATE_LABELS } from '../../session-parts/marks/board-status-icon'
import { RemoteHostMark } from '../../session-parts/remote-host-mark'
import styles from './map-canvas.module.css'

const PILL_HOST_MAX_WIDTH = 60

/** What a search makes of a pill. */
export type FindMark = 'none' | 'match' | 'current' | 'other'

/** They stay the same for as long as the canvas lives, so that no pill is drawn again for them. */
export interface PillActions {
  onPress(id: string, event: MouseEvent): void
  onDoublePress(id: string, event: MouseEvent): void
  onHover(id: string | null): void
}

interface MapPillProps extends PillActions {
  id: string
  x: number
  y: number
  width: number
  height: number
  name: string
  state: BoardState
  remoteHost?: string
  remoteCwd?: string
  /** What the line to it says. */
  parent?: string
  /** Everything else is drawn around it. */
  isCenter: boolean
  /** It is shown beside the map. */
  isOpen: boolean
  findMark: FindMark
}

/** One session. */
export const MapPill = memo(function MapPill(props: MapPillProps) {
  const { id, x, y, width, height, name, state, remoteHost, remoteCwd, parent, onHover } = props
  const place = remoteHost ? ` (on ${remoteHostLabel(remoteHost)})` : ''
  return (
    <button
      type="button"
      className={styles.pill}
      data-map-node={id}
      data-state={state}
      data-center={props.isCenter}
      data-open={props.isOpen}
      data-find={props.findMark}
      style={{ left: x, top: y - height / 2, width, height }}
      aria-label={[`${name}${place} — ${BOARD_STATE_LABELS[state]}`, parent].filter(Boolean).join(', ')}
      onClick={event => props.onPress(id, event)}
      onDoubleClick={event => props.onDoublePress(id, event)}
      onPointerEnter={() => onHover(id)}
      onPointerLeave={() => onHover(null)}
      // The keyboard may come back after a click elsewhere, which asks for nothing.
      onFocus={({ currentTarget }) => currentTarget.matches(':focus-visible') && onHover(id)}
      onBlur={() => onHover(null)}
    >
      <i className={styles.dot} />
      <span className="truncate">{name}</span>
      {remoteHost && (
        <RemoteHostMark
          compact
          host={remoteHost}
          sessionId={id}
          cwd={remoteCwd}
          maxWidth={PILL_HOST_MAX_WIDTH}
        />
      )}
    </button>
  )
})
