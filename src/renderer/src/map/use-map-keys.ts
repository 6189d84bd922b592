import { type RefObject, useEffect, useEffectEvent } from 'react'
import { hasPrimaryModifier } from '../shortcuts/platform-keys'
import { otherLayerOpen } from '../ui/page/page-keyboard'

interface MapKeys {
  /** Answers whether there was something to go back to. */
  onBack(): boolean
  /** Answers whether there is something to search in. */
  onFind(): boolean
}

/** The keys of the page apart from Escape, heard wherever in it the keyboard is. */
export function useMapKeys(root: RefObject<HTMLElement | null>, active: boolean, keys: MapKeys): void {
  const answer = useEffectEvent((event: KeyboardEvent) => {
    const page = root.current!.closest('[data-map-page]')!
    const { target } = event
    const isInside = target === document.body || (target instanceof Node && page.contains(target))
    if (event.defaultPrevented || !isInside) return
    const take = isBack(event) ? keys.onBack : isFind(event) ? keys.onFind : null
    if (take && !otherLayerOpen(page) && take()) event.preventDefault()
  })
  useEffect(() => {
    if (!active) return
    const listen = (event: KeyboardEvent) => answer(event)
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [active])
}

function isBack({ key, repeat, metaKey, ctrlKey, altKey, shiftKey, target }: KeyboardEvent): boolean {
  const isWriting =
    target instanceof HTMLElement && (target.matches('input, textarea, select') || target.isContentEditable)
  return key === 'Backspace' && !repeat && !metaKey && !ctrlKey && !altKey && !shiftKey && !isWriting
}

const isFind = (event: KeyboardEvent) =>
  event.code === 'KeyF' && hasPrimaryModifier(event) && !event.shiftKey && !event.altKey
