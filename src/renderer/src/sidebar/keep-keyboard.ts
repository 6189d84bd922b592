import type { MouseEvent } from 'react'
import { returnFocusToSession } from '../model/session-view/input-focus'
import { useSidebar } from './sidebar-state'

/**
 * The mouse leaves the keyboard where it is, whatever it presses in the sidebar, unless it chooses another session, or
 * something that Escape takes back.
 */
export function keepKeyboard(event: MouseEvent<HTMLElement>): void {
  const { target, button } = event
  if (!(target instanceof Element) || target.closest('input, [data-takes-keyboard]')) return
  // A name that is being edited is done with the first press beside it.
  const { activeElement } = document
  if (useSidebar.getState().renamingId !== null && activeElement instanceof HTMLInputElement) {
    activeElement.blur()
  }
  // What can be dragged needs the press for it.
  const isWanted = button === 0 && target.closest('[draggable="true"]') && !target.closest('button')
  if (!isWanted) event.preventDefault()
}

/** From wherever in the sidebar a key or a press led, back to the session. */
export function leaveKeyboard(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  returnFocusToSession()
}
