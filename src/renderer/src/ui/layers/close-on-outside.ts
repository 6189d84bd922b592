import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { isInKit, useKeyLayer } from './keyboard'
import { swallowPressEnd } from './swallow-press'

/** Marks a button with a menu of its own: pressed while that is open, it closes it by its own click. */
export const SUBMENU_ATTRIBUTE = 'data-sidebar-submenu'

/** Closes a menu on a press outside it. Answers the reference for the menu's panel. */
export function useCloseOnPressOutside(onClose: () => void): RefObject<HTMLDivElement | null> {
  const panel = useRef<HTMLDivElement>(null)
  const closeOutside = useEffectEvent(({ target, pointerType }: PointerEvent) => {
    const isInside =
      target instanceof Element &&
      (panel.current?.contains(target) ||
        target.closest(`[${SUBMENU_ATTRIBUTE}][aria-expanded="true"]`) !== null ||
        isInKit(target))
    if (isInside) return
    // A thumb wants it gone. What lies behind it wasn't meant, save another menu.
    const opensOther = target instanceof Element && target.closest(`[${SUBMENU_ATTRIBUTE}]`) !== null
    if (pointerType === 'touch' && !opensOther) swallowPressEnd()
    onClose()
  })
  useEffect(() => {
    const listen = (event: PointerEvent) => closeOutside(event)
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
