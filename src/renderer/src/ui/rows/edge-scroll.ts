import { type RefObject, useEffect } from 'react'
import { useSidebar } from './sidebar-state'

const EDGE_PX = 48
const MAX_STEP_PX = 18
/** A drag that gives no sign of life for so long has ended, or rests outside the window. */
const IDLE_MS = 500

/** How far a list scrolls at once while something is dragged near one of its edges: the nearer, the farther. */
export function dragScrollStep(
  pointerY: number,
  top: number,
  bottom: number,
  edge = EDGE_PX,
  maxStep = MAX_STEP_PX,
): number {
  if (bottom - top <= 2 * edge) return 0
  const speed = (depth: number) => Math.ceil(maxStep * Math.min(depth / edge, 1))
  if (pointerY < top + edge) return -speed(top + edge - pointerY)
  if (pointerY > bottom - edge) return speed(pointerY - (bottom - edge))
  return 0
}

/** Scrolls a list while a session is dragged near its upper or lower edge. */
export function useDragAutoScroll(list: RefObject<HTMLElement | null>): void {
  const isDragging = useSidebar(({ draggingId }) => draggingId !== null)
  useEffect(() => {
    if (!isDragging) return
    let step = 0
    let lastMoveAt = 0
    let frame = 0
    const scroll = () => {
      frame = 0
      const element = list.current
      if (!element || step === 0 || performance.now() - lastMoveAt > IDLE_MS) return
      const before = element.scrollTop
      element.scrollTop += step
      if (element.scrollTop !== before) frame = requestAnimationFrame(scroll)
    }
    const follow = ({ clientX, clientY }: DragEvent) => {
      const box = list.current?.getBoundingClientRect()
      const isBeside = !box || clientX < box.left || clientX > box.right
      step = isBeside ? 0 : dragScrollStep(clientY, box.top, box.bottom)
      lastMoveAt = performance.now()
      if (step !== 0 && frame === 0) frame = requestAnimationFrame(scroll)
    }
    window.addEventListener('dragover', follow, true)
    return () => {
      window.removeEventListener('dragover', follow, true)
      cancelAnimationFrame(frame)
    }
  }, [isDragging, list])
}
