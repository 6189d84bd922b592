import { type RefObject, useEffect, useEffectEvent } from 'react'
import { readStorage, writeStorage } from '../../ui/local-storage'

const COMPOSES_KEY = 'writes-with-input-method'
const COMPOSED = /[\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Han}]/u
/** What keeps the keyboard after a press, or hands it to what it opens. */
const KEEPS_KEYBOARD = 'button, a, input, textarea, select, summary, [role="button"], [contenteditable]'
/** As far as browsers scroll with an arrow key. */
const ARROW_PX = 40

/**
 * An input method hears only keys that are pressed in a field. So for people who write Korean, Chinese or Japanese, the message box
 * gets the keyboard with a press in the conversation: with the first key behind it, that would arrive as a Latin letter. An empty
 * box hands on the keys that scroll, and a press with Shift selects from the last press on, as for everybody else.
 */
export function useInputMethod(
  root: RefObject<HTMLElement | null>,
  scroller: RefObject<HTMLElement | null>,
  focusBox: () => void,
): void {
  const focus = useEffectEvent(focusBox)
  useEffect(() => {
    let caret: [node: Node, offset: number] | null = null
    const isHere = (target: EventTarget | null): target is Element =>
      target instanceof Element && scroller.current!.contains(target)
    const noteComposed = ({ data }: CompositionEvent) => {
      if (COMPOSED.test(data)) writeStorage(COMPOSES_KEY, '1')
    }
    const press = ({ shiftKey, target }: PointerEvent) => {
      if (shiftKey && caret && isHere(target)) getSelection()!.collapse(...caret)
    }
    const letGo = ({ pointerType, button, shiftKey, target }: PointerEvent) => {
      if (pointerType !== 'mouse' || button !== 0 || shiftKey || readStorage(COMPOSES_KEY) === null) return
      const { anchorNode, anchorOffset, isCollapsed } = getSelection()!
      if (!isHere(target) || target.closest(KEEPS_KEYBOARD) || !isCollapsed) return
      caret = anchorNode && [anchorNode, anchorOffset]
      focus()
    }
    const scroll = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, altKey, shiftKey, defaultPrevented, target } = event
      if (defaultPrevented || ctrlKey || metaKey || altKey || shiftKey) return
      if (!(target instanceof HTMLTextAreaElement) || target.value !== '' || !root.current!.contains(target))
        return
      const { scrollTop, scrollHeight, clientHeight } = scroller.current!
      const places: Record<string, number | undefined> = {
        ArrowUp: scrollTop - ARROW_PX,
        ArrowDown: scrollTop + ARROW_PX,
        PageUp: scrollTop - clientHeight + ARROW_PX,
        PageDown: scrollTop + clientHeight - ARROW_PX,
        Home: 0,
        End: scrollHeight,
      }
      const top = places[key]
      if (top === undefined || readStorage(COMPOSES_KEY) === null) return
      event.preventDefault()
      scroller.current!.scrollTo({ top })
    }
    addEventListener('compositionend', noteComposed)
    addEventListener('pointerdown', press, true)
    addEventListener('pointerup', letGo)
    addEventListener('keydown', scroll)
    return () => {
      removeEventListener('compositionend', noteComposed)
      removeEventListener('pointerdown', press, true)
      removeEventListener('pointerup', letGo)
      removeEventListener('keydown', scroll)
    }
  }, [root, scroller])
}
