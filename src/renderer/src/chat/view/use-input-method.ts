import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { composes } from '../../ui/input-method'

/** What keeps the keyboard after a press, or hands it to what it opens. */
const KEEPS_KEYBOARD = 'button, a, input, textarea, select, summary, [role="button"], [contenteditable]'
/** Save for these: with the press, they are done. */
const FOLDS_OR_COPIES = '[aria-expanded]:not([aria-haspopup]), [data-copies]'
/** As far as browsers scroll with an arrow key. */
const ARROW_PX = 40

/**
 * For people who write with an input method, the message box gets the keyboard with a press in the chat, unless that selects
 * words: these keep it until they are copied. An empty box hands on the keys that scroll, and a press with Shift selects from the
 * last press on, or from where the copied words began, as for everybody else. Answers what is to be called when a menu has copied.
 */
export function useInputMethod(
  root: RefObject<HTMLElement | null>,
  scroller: RefObject<HTMLElement | null>,
  focusBox: () => void,
): () => void {
  const caret = useRef<[node: Node, offset: number] | null>(null)
  const goOnWriting = () => {
    if (!composes()) return
    const { anchorNode, anchorOffset } = getSelection()!
    caret.current = anchorNode && [anchorNode, anchorOffset]
    focusBox()
  }
  const goOn = useEffectEvent(goOnWriting)
  useEffect(() => {
    let isMouse = false
    /** A thread's panel lies in here, too, and has a box of its own. */
    const isHere = (target: EventTarget | null): target is Element =>
      target instanceof Element && target.closest('.chat-view, aside') === root.current
    const press = ({ pointerType, shiftKey, target }: PointerEvent) => {
      isMouse = pointerType === 'mouse'
      if (!shiftKey) caret.current = null
      else if (caret.current && isHere(target)) getSelection()!.collapse(...caret.current)
    }
    const letGo = ({ button, shiftKey, target }: PointerEvent) => {
      if (!isMouse || button !== 0 || shiftKey || !isHere(target) || !getSelection()!.isCollapsed) return
      const control = target.closest(KEEPS_KEYBOARD)
      const holder = document.activeElement!
      // Somebody may be writing a note beside what they press.
      const isFree = holder === control || holder.contains(root.current)
      if (isFree && (!control || control.matches(FOLDS_OR_COPIES))) goOn()
    }
    const copy = ({ target }: ClipboardEvent) => {
      // The browser has yet to read what is selected.
      if (isMouse && isHere(target) && !target.closest('input, textarea')) setTimeout(() => goOn())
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
      if (top === undefined || !composes()) return
      event.preventDefault()
      scroller.current!.scrollTo({ top })
    }
    addEventListener('pointerdown', press, true)
    addEventListener('pointerup', letGo)
    addEventListener('copy', copy)
    addEventListener('keydown', scroll)
    return () => {
      removeEventListener('pointerdown', press, true)
      removeEventListener('pointerup', letGo)
      removeEventListener('copy', copy)
      removeEventListener('keydown', scroll)
    }
  }, [root, scroller])
  return goOnWriting
}
