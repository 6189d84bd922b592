import type { MouseEvent } from 'react'

/** Where a menu opens. */
export interface MenuPoint {
  x: number
  y: number
  /** A key opened it: the menu has the keyboard from the start. */
  byKeyboard?: boolean
}

/** Takes the event, so that neither the browser nor a row around this one opens a menu too. */
export function menuPointOf(event: MouseEvent): MenuPoint {
  event.preventDefault()
  event.stopPropagation()
  // Such a click has no place of its own.
  if (event.type === 'click' && event.detail === 0) return menuPointBelow(event)
  return { x: event.clientX, y: event.clientY, byKeyboard: isByKeyboard(event) }
}

const GAP_PX = 4

/** For a button with a menu of its own, which opens below it. */
export function menuPointBelow({ currentTarget, detail }: MouseEvent): MenuPoint {
  const { left, bottom } = currentTarget.getBoundingClientRect()
  return { x: left, y: bottom + GAP_PX, byKeyboard: detail === 0 }
}

/** The menu key and Shift+F10 send the event of a right click, without a button; Enter sends a click without one. */
const isByKeyboard = ({ type, button, ctrlKey, detail }: MouseEvent) =>
  type === 'contextmenu' ? button !== 2 && !ctrlKey : detail === 0
