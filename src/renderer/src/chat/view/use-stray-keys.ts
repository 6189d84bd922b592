import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { writesText } from '../composer/keys'

interface StrayKeys {
  focusBox(): void
  stopAgent(): void
}

/** What keeps the keyboard after a press, or gets it back from what it opened. */
const PRESSED = '[data-turn] :is(button, [role="button"], a)'

/**
 * Whoever pressed something in a conversation, such as words to copy, and then writes, writes a message. Escape means the
 * agent there, too.
 */
export function useStrayKeys(root: RefObject<HTMLElement | null>, { focusBox, stopAgent }: StrayKeys): void {
  /** What was pressed may be gone when the key comes. */
  const wasPressedHere = useRef(false)
  const isOwn = (target: EventTarget | null) =>
    target instanceof Element && target.closest('.chat-view') === root.current
  const notePress = useEffectEvent((event: PointerEvent) => {
    wasPressedHere.current = isOwn(event.target)
  })
  /** Whoever writes elsewhere, and whose field is taken away, doesn't write here. */
  const noteKeyboard = useEffectEvent((event: FocusEvent) => {
    wasPressedHere.current &&= isOwn(event.target)
  })
  const takeKey = useEffectEvent((event: KeyboardEvent) => {
    const holder = document.activeElement
    const isStray =
      holder === document.body ? wasPressedHere.current : isOwn(holder) && holder!.matches(PRESSED)
    if (!isStray || event.defaultPrevented) return
    if (writesText(event)) focusBox()
    // With words selected, it may only be meant to let go of them.
    else if (event.key === 'Escape' && !event.repeat && getSelection()?.isCollapsed !== false) stopAgent()
  })
  useEffect(() => {
    const handlePress = (event: PointerEvent) => notePress(event)
    const handleFocus = (event: FocusEvent) => noteKeyboard(event)
    const handleKey = (event: KeyboardEvent) => takeKey(event)
    addEventListener('pointerdown', handlePress, true)
    addEventListener('focusin', handleFocus)
    addEventListener('keydown', handleKey)
    return () => {
      removeEventListener('pointerdown', handlePress, true)
      removeEventListener('focusin', handleFocus)
      removeEventListener('keydown', handleKey)
    }
  }, [])
}
