import { useEffect, useEffectEvent } from 'react'

/**
 * Takes Escape before any element of the page does, for as long as the component is shown. Without a handler the
 * key is left alone.
 */
export function useEscapeKey(onEscape: (() => void) | undefined): void {
  const take = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !onEscape) return
    event.preventDefault()
    event.stopPropagation()
    onEscape()
  })
  useEffect(() => {
    const listen = (event: KeyboardEvent) => take(event)
    window.addEventListener('keydown', listen, true)
    return () => window.removeEventListener('keydown', listen, true)
  }, [])
}
