/*
 * Two hooks that follow the browser's viewport: one reads a media query as an external store, the
 * other measures the visual viewport while that is wanted.
 */
import { useEffect, useState, useSyncExternalStore } from 'react'

const NARROW_VIEWPORT_QUERY = '(max-width: 560px)'

export function useNarrowViewport(): boolean {
  return useSyncExternalStore(
    listener => {
      const query = matchMedia(NARROW_VIEWPORT_QUERY)
      query.addEventListener('change', listener)
      return () => query.removeEventListener('change', listener)
    },
    () => matchMedia(NARROW_VIEWPORT_QUERY).matches,
  )
}

/** How much of the page's lower edge a keyboard on the screen covers, in pixels. */
export function useKeyboardInset(isWanted: boolean): number {
  const [inset, setInset] = useState(0)
  useEffect(() => {
    const viewport = window.visualViewport
    if (!isWanted || !viewport) return
    // With an innerHeight of 800, a visual height of 500 and an offsetTop of 20, the inset is 280;
    // a negative difference counts as 0.
    const measure = () =>
      setInset(Math.max(0, Math.round(innerHeight - viewport.height - viewport.offsetTop)))
    measure()
    viewport.addEventListener('resize', measure)
    viewport.addEventListener('scroll', measure)
    return () => {
      viewport.removeEventListener('resize', measure)
      viewport.removeEventListener('scroll', measure)
    }
  }, [isWanted])
  // The last measure stays in the state after switching off, so it is masked here.
  return isWanted ? inset : 0
}
