/*
 * Holds one value for a notice and sets it back to null after the given time.
 */
import { useCallback, useEffect, useRef, useState } from 'react'

/** One notice at a time, each for its full time. */
export function useNotice<Value>(visibleMs: number) {
  const [notice, setNotice] = useState<Value | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback(
    (value: Value) => {
      // Otherwise the timer of the notice before would cut this one short.
      clearTimeout(timer.current)
      setNotice(value)
      timer.current = setTimeout(setNotice, visibleMs, null)
    },
    [visibleMs],
  )
  return { notice, show }
}
