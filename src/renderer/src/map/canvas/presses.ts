import { type MouseEvent, useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { pressActionOf } from '../../session-parts/peek/press-action'
import { hasPrimaryModifier } from '../../shortcuts/platform-keys'
import type { PillActions } from './map-pill'

/** A click waits for so long whether it becomes a double click. */
const MAP_CLICK_DELAY_MS = 260

/** What can be done with a session on the map. */
export interface NodeActions {
  /** Shows the session itself. */
  onGo(id: string): void
  /** Shows it beside the map. */
  onPeek(id: string): void
  /** Shows it beside the sessions that are on screen. */
  onBeside(id: string): void
  onCenter(id: string): void
  onHover(id: string | null): void
}

/** Tells clicks, double clicks and clicks with keys apart. */
export function usePresses(actions: NodeActions, isPressable: (id: string) => boolean) {
  const latest = useRef(actions)
  useLayoutEffect(() => {
    latest.current = actions
  })
  const waiting = useRef<{ id: string; timer: ReturnType<typeof setTimeout> } | null>(null)
  const drop = useCallback(() => {
    clearTimeout(waiting.current?.timer)
    waiting.current = null
  }, [])
  useEffect(() => drop, [drop])
  useEffect(() => {
    if (waiting.current && !isPressable(waiting.current.id)) drop()
  }, [isPressable, drop])

  const pill = useMemo<PillActions>(
    () => ({
      onPress(id: string, event: MouseEvent) {
        drop()
        if (event.detail > 1) return
        if (event.altKey) latest.current.onBeside(id)
        else if (pressActionOf(event) === 'go') latest.current.onGo(id)
        else {
          const timer = setTimeout(() => {
            waiting.current = null
            latest.current.onPeek(id)
          }, MAP_CLICK_DELAY_MS)
          waiting.current = { id, timer }
        }
      },
      onDoublePress(id: string, event: MouseEvent) {
        drop()
        if (!event.altKey && !hasPrimaryModifier(event)) latest.current.onCenter(id)
      },
      onHover: id => latest.current.onHover(id),
    }),
    [drop],
  )
  return { pill, dropWaiting: drop }
}
