import type { MouseEvent } from 'react'

/** Where a menu opens. */
export interface MenuPoint {
  x: number
  y: number
  /** What held the keyboard when a key opened the menu; the menu then takes it, and gives it back. */
  opener?: HTMLElement
}

/** Takes the event, so that neither the browser nor a row around this one opens a menu too. */
export function menuPointOf(event: MouseEvent): MenuPoint {
  event.preventDefault()
  event.stopPropagation()
  const { clientX: x, clientY: y } = event
  return isByKeyboard(event) ? { x, y, opener: event.target as HTMLElement } : { x, y }
}

/** The menu key and Shift+F10 send the event of a right click, without a button. */
const isByKeyboard = ({ type, button, ctrlKey }: MouseEvent) =>
  type === 'contextmenu' && button !== 2 && !ctrlKey
