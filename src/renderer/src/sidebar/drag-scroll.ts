import { type RefObject, useEffect } from 'react'
import { EdgeScroll } from '../ui/rows/edge-scroll'
import { useSidebar } from './sidebar-state'

/** A drag that gives no sign of life for so long has ended, or rests outside the window. */
const IDLE_MS = 500

/** Scrolls a list while a session or a folder of them is dragged near its upper or lower edge. */
export function useDragAutoScroll(list: RefObject<HTMLElement | null>): void {
  const isDragging = useSidebar(
    ({ draggingId, draggingFolderId }) => draggingId !== null || draggingFolderId !== null,
  )
  useEffect(() => {
    if (!isDragging || !list.current) return
    const element = list.current
    const edges = new EdgeScroll(element)
    let timer: ReturnType<typeof setTimeout>
    const rest = () => edges.follow(null)
    const follow = ({ clientX, clientY }: DragEvent) => {
      const { left, right } = element.getBoundingClientRect()
      edges.follow(clientX < left || clientX > right ? null : clientY)
      clearTimeout(timer)
      timer = setTimeout(rest, IDLE_MS)
    }
    window.addEventListener('dragover', follow, true)
    return () => {
      window.removeEventListener('dragover', follow, true)
      clearTimeout(timer)
      rest()
    }
  }, [isDragging, list])
}
