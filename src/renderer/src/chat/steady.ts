import { useCallback, useRef } from 'react'

/** The same function at every drawing, so that those who get it needn't be drawn again. It does what the latest one does. */
export function useSteady<Args extends unknown[], Answer>(
  act: ((...args: Args) => Answer) | undefined,
): ((...args: Args) => Answer) | undefined {
  const latest = useRef(act)
  latest.current = act
  const steady = useCallback((...args: Args) => latest.current!(...args), [])
  return act && steady
}
