/*
 * Draws a frame around the hovered element and a badge for each marker, with the children between
 * them. Everything comes from props, and the one act that goes out is `onReopen`, from the badge
 * of a failed report.
 */
import type { ReactNode } from 'react'
import type { PickingState } from '../picking/element-picking-controller'
import type { Marker } from '../picking/markers'
import { SUBMIT_FAILED_MESSAGE } from '../report/report-modal-controller'

const STATUS = {
  sending: ['↻', '전송 중'],
  pending: ['◷', '대기'],
  done: ['✓', '완료'],
  failed: ['✕', `${SUBMIT_FAILED_MESSAGE} · 다시 보내기`],
} as const

/** Another version of the kit may have stored what this one doesn't know. */
const statusOf = ({ status }: Marker) => (Object.hasOwn(STATUS, status) ? status : 'pending')

interface PickingOverlayProps extends Pick<PickingState, 'paused' | 'hovered' | 'markers'> {
  /** Writes a refused report anew. */
  onReopen(marker: Marker): void
  children: ReactNode
}

/** What is pointed at, and where reports were written. The page below gets every press. */
export function PickingOverlay({ paused, hovered, markers, onReopen, children }: PickingOverlayProps) {
  // Without a hovered element there is no box, and the frame is left out.
  const box = hovered?.boundingBox
  return (
    <section className="twk-overlay" data-paused={paused} aria-label="요소 지목 오버레이">
      {box && (
        <div
          className="twk-hover"
          style={{ left: box.x, top: box.y, width: box.width, height: box.height }}
          aria-hidden
        />
      )}
      {children}
      {markers.map((marker, index) => {
        const { id, x, y, comment } = marker
        // An unknown stored status becomes `pending` here; looked up directly it would find no
        // entry, and taking that apart would throw.
        const status = statusOf(marker)
        const [sign, word] = STATUS[status]
        // Its words always have room.
        const side = x > 0.5 ? { right: `${(1 - x) * 100}%` } : { left: `${x * 100}%` }
        // Positions are fractions of the overlay. An x of 0.8 sets `right: 20%` and side `left`,
        // so the badge grows leftwards; an x of 0.3 sets `left: 30%` and side `right`.
        const badge = {
          className: 'twk-marker',
          'data-status': status,
          'data-side': x > 0.5 ? 'left' : 'right',
          style: { ...side, top: `${y * 100}%` },
          'aria-label': `주석 ${index + 1}: ${comment}`,
        }
        const content = (
          <>
            <span className="twk-marker-sign" aria-hidden>
              {sign}
            </span>
            {word}
          </>
        )
        // Only a failed report can be pressed. The others are plain status texts.
        return status === 'failed' ? (
          <button key={id} type="button" {...badge} onClick={() => onReopen(marker)}>
            {content}
          </button>
        ) : (
          <span key={id} role="status" {...badge}>
            {content}
          </span>
        )
      })}
    </section>
  )
}
