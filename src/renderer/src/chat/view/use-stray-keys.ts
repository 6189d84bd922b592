import { type RefObject, useEffect, useEffectEvent } from 'react'
import { writesText } from '../composer/keys'

interface StrayKeys {
  focusBox(): void
  stopAgent(): void
}

/**
 * Whoever pressed something in a conversation, such as words to copy, and then writes, writes a message. Escape means the
 * agent there, too.
 */
export function useStrayKeys(root: RefObject<HTMLElement | null>, { focusBox, stopAgent }: StrayKeys): void {
  const isOwn = (target: EventTarget | null) =>
    target instanceof Element && target.closest('.chat-view') === root.current
  const takeKey = useEffectEvent((event: KeyboardEvent, pressed: EventTarget | null) => {
    const holder = document.activeElement
    const isStray =
      holder === document.body ? isOwn(pressed) : isOwn(holder) && holder!.matches('[data-turn] button')
    if (!isStray || event.defaultPrevented) return
    if (writesText(event)) focusBox()
    // With words selected, it may only be meant to let go of them.
    else if (event.key === 'Escape' && !event.repeat && getSelection()?.isCollapsed !== false) stopAgent()
  })
  useEffect(() => {
    let pressed: EventTarget | null = null
    const handlePress = (event: PointerEvent) => {
      pressed = event.target
    }
    const handleKey = (event: KeyboardEvent) => takeKey(event, pressed)
    addEventListener('pointerdown', handlePress, true)
    addEventListener('keydown', handleKey)
    return () => {
      removeEventListener('pointerdown', handlePress, true)
      removeEventListener('keydown', handleKey)
    }
  }, [])
}
