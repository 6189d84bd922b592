import { useCallback, useEffect, useRef, useState } from 'react'

/** A value that is gone after a while; each has its full time. */
export function useMoment<Value>(ms: number) {
  const [value, setValue] = useState<Value | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const show = useCallback(
    (next: Value | null) => {
      clearTimeout(timer.current)
      setValue(next)
      if (next !== null) timer.current = setTimeout(setValue, ms, null)
    },
    [ms],
  )
  return [value, show] as const
}
