import type { ComponentProps, KeyboardEvent, MouseEvent, ReactNode } from 'react'
import { classes } from '../classes'
import { returnKeyboard } from '../layers/keyboard'
import styles from './row.module.css'

interface RowProps extends ComponentProps<'div'> {
  /** What it stands for is on screen. */
  isActive?: boolean
  /** An agent opened or drives it. */
  isAi?: boolean
}

/** One line of a list: the part that is pressed, and what comes with the pointer. */
export function Row({ isActive = false, isAi = false, className, ...props }: RowProps) {
  return (
    <div
      className={classes(styles.row, className)}
      data-active={isActive}
      data-tone={isAi ? 'ai' : 'user'}
      {...props}
    />
  )
}

interface RowButtonProps extends Omit<ComponentProps<'div'>, 'onClick' | 'onKeyDown' | 'role'> {
  /** `byHand` is false for a click that no pointer and no key of a person made. */
  onPress(row: HTMLElement, byHand: boolean): void
}

/** The part of a row that is pressed. It can hold a field, which takes its own clicks and keys, and no other button. */
export function RowButton({ onPress, className, children, ...attributes }: RowButtonProps) {
  const click = ({ currentTarget, detail }: MouseEvent<HTMLElement>) => {
    const byPointer = detail > 0
    if (byPointer && document.activeElement === currentTarget) {
      currentTarget.blur()
      returnKeyboard(null)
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
    <div
      role="button"
      tabIndex={0}
      className={classes(styles.button, className)}
      data-row-button
      onClick={click}
      onKeyDown={press}
      {...attributes}
    >
      {children}
    </div>
  )
}

/** Buttons that come with the pointer and the keyboard, over the end of the name: nothing makes room for them. */
export const RowActions = ({ children }: { children: ReactNode }) => (
  <span className={styles.actions}>{children}</span>
)

/** What stands at the end of a row, whatever the length of its name. */
export const RowEnd = ({ className, ...props }: ComponentProps<'span'>) => (
  <span className={classes(styles.end, className)} {...props} />
)

/** What belongs to the row above. */
export const NestedRows = ({ children }: { children: ReactNode }) => (
  <div className={styles.nested}>{children}</div>
)

/** Names a group of rows. */
export const RowsHeading = ({ title, children }: { title?: string; children: ReactNode }) => (
  <h3 className={styles.heading} title={title}>
    {children}
  </h3>
)

/** The arrow keys go from row to row, and to those around the place where one was `lost`. */
export function stepThroughRows(
  event: KeyboardEvent<HTMLElement>,
  rows = rowsIn(event.currentTarget),
  lost?: number,
): void {
  const isStep = event.key === 'ArrowUp' || event.key === 'ArrowDown'
  if (!isStep || event.altKey || event.ctrlKey || event.metaKey || event.defaultPrevented) return
  // Its buttons lie beside what is pressed.
  const index = rows.findIndex(row => row.parentElement!.contains(event.target as Element))
  if (index < 0 && lost === undefined) return
  event.preventDefault()
  const [above, below] = [(lost ?? index) - 1, lost ?? index + 1]
  rows[event.key === 'ArrowUp' ? above : below]?.focus()
}

/** What is pressed of each. */
export const rowsIn = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>('[data-row-button]')]
