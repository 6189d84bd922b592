import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { useEscapeKey } from '../escape-key'

/** Marks what belongs to an open menu without lying inside its panel. */
export const SUBMENU_ATTRIBUTE = 'data-sidebar-submenu'

/** Closes a menu on Escape and on a press outside it. Answers the reference for the menu's panel. */
export function useCloseOnOutside(onClose: () => void): RefObject<HTMLDivElement | null> {
  const panel = useRef<HTMLDivElement>(null)
  useEscapeKey(onClose)
  const closeOutside = useEffectEvent((target: EventTarget | null) => {
    const isInside =
      target instanceof Element &&
      (panel.current?.contains(target) || target.closest(`[${SUBMENU_ATTRIBUTE}]`) !== null)
    if (!isInside) onClose()
  })
  useEffect(() => {
    const listen = ({ target }: PointerEvent) => closeOutside(target)
    window.addEventListener('pointerdown', listen, true)
    return () => window.removeEventListener('pointerdown', listen, true)
  }, [])
  return panel
}
