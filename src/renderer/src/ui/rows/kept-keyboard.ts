import { type FocusEvent, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { wentByPress } from '../aim'

type Successor = () => HTMLElement | null | undefined

/**
 * Keeps the keyboard in a place whose parts come and go by themselves. When something in it gets the keyboard, `successorOf`
 * answers how to find what takes over once that is gone.
 */
export function useKeptKeyboard(successorOf: (focused: HTMLElement, place: HTMLElement) => Successor) {
  const holder = useRef<{ element: HTMLElement; successor: Successor } | null>(null)
  const place = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const isLost = holder.current?.element.isConnected === false && document.activeElement === document.body
    if (isLost) holder.current!.successor()?.focus({ preventScroll: true })
  })
  const note = useEffectEvent((focused: EventTarget | null) => {
    if (!(focused instanceof HTMLElement) || !place.current?.contains(focused)) return
    holder.current = { element: focused, successor: successorOf(focused, place.current) }
  })
  // React tells nobody when a menu gives the keyboard back as it closes.
  useEffect(() => {
    const hear = ({ target }: Event) => note(target)
    document.addEventListener('focusin', hear)
    return () => document.removeEventListener('focusin', hear)
  }, [])
  return {
    onFocus({ currentTarget }: FocusEvent<HTMLElement>) {
      place.current = currentTarget
    },
    onBlur({ target }: FocusEvent<HTMLElement>) {
      // What is disabled while it works loses the keyboard before it goes.
      if (!target.matches(':disabled')) holder.current = null
    },
  }
}

/**
 * The same control of the row that moves up, or else the place itself. Where a control deletes, the first one takes over: a key
 * that is held too long would delete the next row too. A key that was meant for a text, or for a row that others took away,
 * presses nothing.
 */
export const inNextRow =
  (rows: string, control: 'same' | 'first' = 'same') =>
  (focused: HTMLElement, place: HTMLElement): Successor => {
    const row = focused.closest<HTMLElement>(rows)
    if (!row) return () => place
    const rowsNow = () => [...place.querySelectorAll<HTMLElement>(rows)]
    const controlsOf = (row: HTMLElement) => [...row.querySelectorAll<HTMLElement>('button, input, textarea')]
    const end = rowsNow().indexOf(row) + 1
    const index = control === 'first' ? 0 : controlsOf(row).indexOf(focused)
    return () => {
      const isTextField = focused.matches(':read-write')
      if (isTextField || !wentByPress(focused)) return place
      const next = rowsNow().slice(0, end).at(-1)
      return (next && controlsOf(next)[index]) ?? place
    }
  }
