import type { ReactNode } from 'react'
import type { PickingState } from '../picking/element-picking-controller'
import type { Marker } from '../picking/markers'
import { SUBMIT_FAILED_MESSAGE } from '../report/report-modal-controller'

const STATUS: Record<Marker['status'], readonly [sign: string, word: string]> = {
  sending: ['↻', '전송 중'],
  pending: ['◷', '대기'],
  done: ['✓', '완료'],
  failed: ['✕', SUBMIT_FAILED_MESSAGE],
}

interface PickingOverlayProps extends Pick<PickingState, 'hovered' | 'markers'> {
  children: ReactNode
}

/** What is pointed at, and where reports were written. The page below gets every press. */
export function PickingOverlay({ hovered, markers, children }: PickingOverlayProps) {
  const box = hovered?.boundingBox
  return (
    <section className="twk-overlay" aria-label="요소 지목 오버레이">
      {box && (
        <div
          className="twk-hover"
          style={{ left: box.x, top: box.y, width: box.width, height: box.height }}
          aria-hidden
        />
      )}
      {children}
      {markers.map(({ id, x, y, comment, status }, index) => {
        const [sign, word] = STATUS[status]
        return (
          <span
            key={id}
            className="twk-marker"
            data-status={status}
            style={{ left: `${x * 100}%`, top: `${y * 100}%` }}
            role="status"
            aria-label={`주석 ${index + 1}: ${comment}`}
          >
            <span className="twk-marker-sign" aria-hidden>
              {sign}
            </span>
            {word}
          </span>
        )
      })}
    </section>
  )
}
