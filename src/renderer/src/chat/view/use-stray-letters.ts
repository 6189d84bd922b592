/*
 * Sends the keyboard to the message box when someone types while the page body or a button inside
 * a turn holds it. One window listener remembers what was pressed last, and the other asks about
 * it when a key comes.
 */
import { type RefObject, useEffect, useEffectEvent } from 'react'
import { writesText } from '../composer/keys'

/** Whoever pressed something in a conversation, such as words to copy, and then writes, writes a message. */
export function useStrayLetters(root: RefObject<HTMLElement | null>, focusBox: () => void): void {
  const isOwn = (target: EventTarget | null) =>
    target instanceof Element && target.closest('.chat-view') === root.current
  const takeKey = useEffectEvent((event: KeyboardEvent, pressed: EventTarget | null) => {
    const holder = document.activeElement
    // The body holds no hint of its own, so the last press decides. Before the first press that is
    // null, and the key is left alone.
    const isStray =
      holder === document.body ? isOwn(pressed) : isOwn(holder) && holder!.matches('[data-turn] button')
    if (isStray && writesText(event)) focusBox()
  })
  useEffect(() => {
    let pressed: EventTarget | null = null
    const handlePress = (event: PointerEvent) => {
      pressed = event.target
    }
    const handleKey = (event: KeyboardEvent) => takeKey(event, pressed)
    // Capturing notices a press even when a handler further down stops it.
    addEventListener('pointerdown', handlePress, true)
    addEventListener('keydown', handleKey)
    return () => {
      removeEventListener('pointerdown', handlePress, true)
      removeEventListener('keydown', handleKey)
    }
  }, [])
}
