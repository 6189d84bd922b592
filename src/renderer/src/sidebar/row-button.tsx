import type { HTMLAttributes, KeyboardEvent, MouseEvent } from 'react'
import { returnFocusToSession } from '../model/session-view/input-focus'

interface RowButtonProps extends HTMLAttributes<HTMLDivElement> {
  /** `byHand` is false for a click that no pointer and no key of a person made. */
  onPress(row: HTMLElement, byHand: boolean): void
}

/** The part of a row that is pressed. It can hold fields and other buttons, which take their own clicks and keys. */
export function RowButton({ onPress, children, ...attributes }: RowButtonProps) {
  const click = ({ currentTarget, detail }: MouseEvent<HTMLElement>) => {
    const byPointer = detail > 0
    if (byPointer && document.activeElement === currentTarget) {
      currentTarget.blur()
      returnFocusToSession()
    }
    onPress(currentTarget, byPointer)
  }
  const press = (event: KeyboardEvent<HTMLElement>) => {
    if (event.target !== event.currentTarget || event.repeat) return
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    onPress(event.currentTarget, true)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button element must not hold fields
    <div role="button" tabIndex={0} data-row-button onClick={click} onKeyDown={press} {...attributes}>
      {children}
    </div>
  )
}

/** The arrow keys go from row to row. */
export function stepThroughRows(event: KeyboardEvent<HTMLElement>): void {
  const isStep = event.key === 'ArrowUp' || event.key === 'ArrowDown'
  if (!isStep || event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-row-button]')]
  const index = rows.indexOf(event.target as HTMLElement)
  if (index < 0) return
  event.preventDefault()
  rows[event.key === 'ArrowUp' ? index - 1 : index + 1]?.focus()
}
