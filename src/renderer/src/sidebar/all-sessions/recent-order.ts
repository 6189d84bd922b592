import { type RefObject, useEffect, useEffectEvent, useState } from 'react'
import { useWindow } from '../../model/model'

/** The session that a key is about to show: while it is on screen, rows keep their places for the next key. */
let heldFor: string | null = null

export function holdOrderFor(sessionId: string): void {
  heldFor = sessionId
}

export function isOrderHeldFor(activeSessionId: string | null): boolean {
  if (activeSessionId === null || activeSessionId !== heldFor) heldFor = null
  return heldFor !== null
}

/**
 * The sessions that were viewed last. The order is read again when another session comes on screen, but never while the
 * pointer is over the list: nothing moves under it.
 */
export function useRecentOrder(list: RefObject<HTMLElement | null>) {
  const activeSessionId = useWindow(model => model.activeSessionId)
  const [recentIds, setRecentIds] = useState<readonly string[]>([])
  const refresh = useEffectEvent(async () => {
    try {
      const ids = await window.api.getRecentSessions()
      setRecentIds(activeSessionId === null ? ids : [activeSessionId, ...ids])
    } catch (error) {
      console.warn('[sidebar] the recently viewed sessions are not there:', error)
    }
  })
  useEffect(() => {
    if (!isOrderHeldFor(activeSessionId) && !list.current?.matches(':hover')) void refresh()
  }, [activeSessionId, list])
  useEffect(() => {
    const element = list.current
    const leave = () => void refresh()
    element?.addEventListener('pointerleave', leave)
    return () => element?.removeEventListener('pointerleave', leave)
  }, [list])
  return recentIds
}
