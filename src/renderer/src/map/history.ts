import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import type { MapScope } from '../model/model'

export const MAP_HISTORY_MAX = 50

type History = readonly MapScope[]

export const pushMapHistory = (stack: History, scope: MapScope): History =>
  [...stack, scope].slice(-MAP_HISTORY_MAX)

interface StepBack {
  scope: MapScope
  /** What was shown before that. */
  rest: History
}

/** What was shown last, apart from what is shown now and from sessions that are gone. */
export function popMapHistory(
  stack: History,
  exists: (sessionId: string) => boolean,
  current: MapScope,
): StepBack | null {
  const place = stack.findLastIndex(
    ({ around }) => around !== current.around && (around === null || exists(around)),
  )
  return place < 0 ? null : { scope: stack[place]!, rest: stack.slice(0, place) }
}

/** Leads back through what was in the middle of the map. */
export function useMapHistory(
  scope: MapScope,
  onScope: (scope: MapScope) => void,
  exists: (sessionId: string) => boolean,
) {
  const [stack, setStack] = useState<History>([])
  const previous = useRef(scope)
  const isGoingBack = useRef(false)
  useLayoutEffect(() => {
    const before = previous.current
    previous.current = scope
    if (before.around !== scope.around && !isGoingBack.current)
      setStack(stack => pushMapHistory(stack, before))
    isGoingBack.current = false
  }, [scope])

  const step = popMapHistory(stack, exists, scope)
  /** Answers whether there was something to go back to. */
  const goBack = useCallback(() => {
    if (!step) return false
    isGoingBack.current = true
    setStack(step.rest)
    onScope(step.scope)
    return true
  }, [step, onScope])
  return { back: step?.scope ?? null, goBack }
}
