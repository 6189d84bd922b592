import { useEffect, useRef } from 'react'

/** Tells whoever waited for an answer whether the view that asked is still there. */
export function useIsShown(): { readonly current: boolean } {
  const isShown = useRef(true)
  useEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  return isShown
}
