const EDGE_PX = 24
const SWIPE_PX = 60

/**
 * Hears a finger that comes in over the left edge. Some phones go back by the same stroke: they take the touch from the page
 * then, or the history has moved, and it means nothing here. Answers the function that stops it.
 */
export function onEdgeSwipe(listener: () => void): () => void {
  let start: Touch | null = null
  const begin = ({ touches }: TouchEvent) => {
    const [touch] = touches
    start = touches.length === 1 && touch!.clientX < EDGE_PX ? touch! : null
  }
  const drop = () => {
    start = null
  }
  const finish = ({ changedTouches }: TouchEvent) => {
    const end = [...changedTouches].find(({ identifier }) => identifier === start?.identifier)
    const isSwipe =
      start !== null &&
      end !== undefined &&
      end.clientX - start.clientX > SWIPE_PX &&
      Math.abs(end.clientY - start.clientY) < SWIPE_PX
    drop()
    if (isSwipe) listener()
  }
  const events = { touchstart: begin, touchend: finish, touchcancel: drop, popstate: drop } as const
  for (const [name, hear] of Object.entries(events)) {
    window.addEventListener(name, hear as EventListener, { passive: true })
  }
  return () => {
    for (const [name, hear] of Object.entries(events)) window.removeEventListener(name, hear as EventListener)
  }
}
