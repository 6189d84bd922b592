import type { PointerEvent } from 'react'

interface EdgeDrag {
  onMove(event: PointerEvent<HTMLElement>): void
  onEnd?(): void
}

/** What an edge needs to be dragged. While it is, it keeps the pointer, and with it the cursor, to itself. */
export function edgeDrag({ onMove, onEnd }: EdgeDrag) {
  const isHeld = ({ currentTarget, pointerId }: PointerEvent<HTMLElement>) =>
    currentTarget.hasPointerCapture(pointerId)
  return {
    onPointerDown: (event: PointerEvent<HTMLElement>) => {
      if (event.button === 0) event.currentTarget.setPointerCapture(event.pointerId)
    },
    onPointerMove: (event: PointerEvent<HTMLElement>) => {
      if (isHeld(event)) onMove(event)
    },
    onLostPointerCapture: () => onEnd?.(),
  }
}
