/*
 * Turns Tab round at the container's edges and leaves the steps between them to the browser.
 */
import type { KeyboardEvent } from 'react'

const STOPS = ':is(button, textarea, select, input):not(:disabled, [hidden])'

/** Keeps the keyboard in a dialog: Tab goes round. */
export function trapTab(event: KeyboardEvent, container: HTMLElement): void {
  if (event.key !== 'Tab') return
  const stops = [...container.querySelectorAll<HTMLElement>(STOPS)]
  const [first, last] = [stops[0], stops.at(-1)]
  const focused = document.activeElement
  // Focus that is outside the container falls through, so it is brought in at one end.
  if (container.contains(focused) && focused !== (event.shiftKey ? first : last)) return
  event.preventDefault()
  ;(event.shiftKey ? last : first)?.focus()
}
