import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { useKeyLayer } from './keyboard'

/** Marks a button with a menu of its own: pressed while that is open, it closes it by its own click. */
export const SUBMENU_ATTRIBUTE = 'data-sidebar-submenu'

/** Closes a menu on a press outside it. Answers the reference for the menu's panel. */
export function useCloseOnPressOutside(onClose: () => void): RefObject<HTMLDivElement | null> {
  const panel = useRef<HTMLDivElement>(null)
  const closeOutside = useEffectEvent((target: EventTarget | null) => {
    const isInside =
      target instanceof Element &&
      (panel.current?.contains(target) ||
        target.closest(`[${SUBMENU_ATTRIBUTE}][aria-expanded="true"]`) !== null)
    if (!isInside) onClose()
  })
  useEffect(() => {
    const listen = ({ target }: PointerEvent) => closeOutside(target)
    window.addEventListener('pointerdown', listen, true)
    return () => window.removeEventListener('pointerdown', listen, true)
  }, [])
  return panel
}

/** The same, and on Escape, which nothing below hears of then. */
export function useCloseOnOutside(onClose: () => void): RefObject<HTMLDivElement | null> {
  useKeyLayer(({ key }) => {
    if (key === 'Escape') onClose()
    return key === 'Escape'
  })
  return useCloseOnPressOutside(onClose)
}
