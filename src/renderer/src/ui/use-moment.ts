import { useCallback, useEffect, useRef, useState } from 'react'

/** What went wrong must be read to the end. */
export const FAILURE_SHOWN_MS = 10_000

/** A value that is gone after a while; each has its full time, or one of its own. */
export function useMoment<Value>(ms: number) {
  const [value, setValue] = useState<Value | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback(
    (next: Value | null, ownMs = ms) => {
      clearTimeout(timer.current)
      setValue(next)
      if (next !== null) timer.current = setTimeout(setValue, ownMs, null)
    },
    [ms],
  )
  return [value, show] as const
}
