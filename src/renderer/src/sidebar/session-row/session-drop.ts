import { createContext, type DragEvent, useContext, useEffect, useState } from 'react'

export const SESSION_DRAG_TYPE = 'application/x-session-id'
export const WORKSPACE_DRAG_TYPE = 'application/x-workspace-id'

export const isSessionDrag = (event: DragEvent): boolean =>
  event.dataTransfer.types.includes(SESSION_DRAG_TYPE)

/** Lets session rows be dropped on one another. */
export interface SessionDrop {
  draggingId: string | null
  beginDrag(sessionId: string): void
  endDrag(): void
  onRelate(targetId: string, draggedId: string): void
}

/** Without a value the rows take no drops. */
export const SessionDropContext = createContext<SessionDrop | null>(null)
export const useSessionDrop = () => useContext(SessionDropContext)

/** Whether a drag is over a target, which can take it only while `active`. */
export function useDropHighlight(active: boolean) {
  const [over, setOver] = useState(false)
  useEffect(() => {
    if (!active) setOver(false)
  }, [active])
  return {
    over,
    enter: () => setOver(true),
    leave: ({ currentTarget, relatedTarget }: DragEvent) => {
      // Between the target's own children it stays over it.
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false)
    },
    clear: () => setOver(false),
  }
}

/** What a row needs to have other sessions put under its own. */
export function useRelateDrop(sessionId: string) {
  const drop = useSessionDrop()
  const draggingId = drop?.draggingId ?? null
  const isTarget = draggingId !== null && draggingId !== sessionId
  const { over, enter, leave, clear } = useDropHighlight(isTarget)

  const take = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!isTarget || !isSessionDrag(event)) return
    event.preventDefault()
    event.stopPropagation()
    handle(event)
  }
  return {
    isOver: isTarget && over,
    handlers: {
      onDragEnter: take(enter),
      onDragOver: take(event => {
        event.dataTransfer.dropEffect = 'move'
      }),
      onDragLeave: leave,
      onDrop: take(event => {
        clear()
        drop!.onRelate(sessionId, event.dataTransfer.getData(SESSION_DRAG_TYPE) || draggingId!)
      }),
    },
  }
}
