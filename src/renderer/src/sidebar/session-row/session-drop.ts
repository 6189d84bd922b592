import { type DragEvent, useState } from 'react'
import { changeSidebar, useSidebar } from '../sidebar-state'

export const SESSION_DRAG_TYPE = 'application/x-session-id'
const WORKSPACE_DRAG_TYPE = 'application/x-workspace-id'

export const isSessionDrag = (event: DragEvent): boolean =>
  event.dataTransfer.types.includes(SESSION_DRAG_TYPE)

/** Makes a row something that can be dragged to where a session is taken: other rows, folders, panes. */
export const sessionDragSource = (workspaceId: string, sessionId: string) => ({
  onDragStart: ({ dataTransfer }: DragEvent) => {
    dataTransfer.setData(SESSION_DRAG_TYPE, sessionId)
    dataTransfer.setData(WORKSPACE_DRAG_TYPE, workspaceId)
    dataTransfer.effectAllowed = 'move'
    changeSidebar({ draggingId: sessionId })
  },
  onDragEnd: () => changeSidebar({ draggingId: null }),
})

/**
 * What an element needs to take sessions that are dragged from the sidebar's rows. `takes` says which; the others pass
 * over it as if it weren't there.
 */
export function useSessionDrop(takes: (sessionId: string) => boolean, onDrop: (sessionId: string) => void) {
  const [isOver, setIsOver] = useState(false)
  const take = (handle: (event: DragEvent, sessionId: string) => void) => (event: DragEvent) => {
    const { draggingId } = useSidebar.getState()
    if (draggingId === null || !isSessionDrag(event) || !takes(draggingId)) return
    event.preventDefault()
    event.stopPropagation()
    handle(event, draggingId)
  }
  return {
    isOver,
    handlers: {
      onDragEnter: take(() => setIsOver(true)),
      onDragOver: take(event => {
        event.dataTransfer.dropEffect = 'move'
      }),
      onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
        // Between the element's own children it stays over it.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setIsOver(false)
      },
      onDrop: take((_, sessionId) => {
        setIsOver(false)
        changeSidebar({ draggingId: null })
        onDrop(sessionId)
      }),
    },
  }
}
