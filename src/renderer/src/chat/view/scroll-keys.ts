import type { KeyboardEvent } from 'react'
import { isMac } from '../../ui/mac'

type ScrollStep = 'pageUp' | 'pageDown' | 'top' | 'end'

/** What a key means to a chat, wherever in it the keyboard is. */
export function scrollStepFor(event: KeyboardEvent): ScrollStep | null {
  const { key, target, metaKey, ctrlKey, altKey, shiftKey } = event
  if (altKey || shiftKey) return null
  const hasChord = metaKey || ctrlKey
  if (key === 'PageUp' || key === 'PageDown')
    return hasChord ? null : key === 'PageUp' ? 'pageUp' : 'pageDown'
  const isChord = isMac ? metaKey && !ctrlKey : ctrlKey && !metaKey
  if (!isChord || (key !== 'ArrowDown' && key !== 'ArrowUp')) return null
  const isDown = key === 'ArrowDown'
  if (target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement) {
    const { value, selectionStart, selectionEnd } = target
    // There is a way to go in the text first.
    if (isDown ? (selectionEnd ?? 0) < value.length : (selectionStart ?? 0) > 0) return null
  }
  return isDown ? 'end' : 'top'
}
