import { type DragEvent, useState } from 'react'
import { dropTarget } from '../../ui/drop-target'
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
  const accepts = (event: DragEvent) => {
    const { draggingId } = useSidebar.getState()
    return draggingId !== null && isSessionDrag(event) && takes(draggingId)
  }
  const handlers = dropTarget({
    accepts,
    onOver: () => setIsOver(true),
    onLeave: () => setIsOver(false),
    onDrop: ({ dataTransfer }) => {
      changeSidebar({ draggingId: null })
      onDrop(dataTransfer.getData(SESSION_DRAG_TYPE))
    },
  })
  return { isOver, handlers }
}
