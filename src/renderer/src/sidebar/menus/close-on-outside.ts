import { type RefObject, useEffect, useRef } from 'react'
import { useEscapeKey } from '../escape-key'

/** Marks what belongs to an open menu without lying inside its panel. */
export const SUBMENU_ATTRIBUTE = 'data-sidebar-submenu'

/** Closes a menu on Escape and on a press outside it. Answers the reference for the menu's panel. */
export function useCloseOnOutside(onClose: () => void): RefObject<HTMLDivElement | null> {
  const panel = useRef<HTMLDivElement>(null)
  const latest = useRef(onClose)
  latest.current = onClose
  useEscapeKey(onClose)
  useEffect(() => {
    const closeOutside = ({ target }: PointerEvent) => {
      const isInside =
        target instanceof Element &&
        (panel.current?.contains(target) || target.closest(`[${SUBMENU_ATTRIBUTE}]`) !== null)
      if (!isInside) latest.current()
    }
    window.addEventListener('pointerdown', closeOutside, true)
    return () => window.removeEventListener('pointerdown', closeOutside, true)
  }, [])
  return panel
}
