import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useWindow } from '../../model/model'

/** The session that a key is about to show: while it is on screen, rows keep their places for the next key. */
let heldFor: string | null = null

export function holdOrderFor(sessionId: string): void {
  heldFor = sessionId
}

function isOrderHeldFor(activeSessionId: string | null): boolean {
  if (activeSessionId === null || activeSessionId !== heldFor) heldFor = null
  return heldFor !== null
}

/** As the list showed them last, to begin with when it comes back. */
let lastOrder: readonly string[] = []

/**
 * The sessions that were viewed last. The order is read again when another session comes on screen, but never while the
 * pointer is over the list: nothing moves under it.
 */
export function useRecentOrder(list: RefObject<HTMLElement | null>) {
  const activeSessionId = useWindow(model => model.activeSessionId)
  const [recentIds, setRecentIds] = useState(lastOrder)
  const refresh = useEffectEvent(async () => {
    try {
      const ids = await window.api.getRecentSessions()
      lastOrder = activeSessionId === null ? ids : [activeSessionId, ...ids]
      setRecentIds(lastOrder)
    } catch (error) {
      console.warn('[sidebar] the recently viewed sessions are not there:', error)
    }
  })
  const isShown = useRef(false)
  useEffect(() => {
    const canMove = !isShown.current || !list.current?.matches(':hover')
    isShown.current = true
    if (!isOrderHeldFor(activeSessionId) && canMove) void refresh()
  }, [activeSessionId, list])
  useEffect(() => {
    const element = list.current
    const leave = () => void refresh()
    element?.addEventListener('pointerleave', leave)
    return () => element?.removeEventListener('pointerleave', leave)
  }, [list])
  return recentIds
}
