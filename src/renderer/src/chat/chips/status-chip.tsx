import type { ComponentProps } from 'react'
import { classes } from '../../ui/classes'
import { showToast } from '../../ui/notices/toast'
import styles from './status-chip.module.css'

interface StatusChipProps extends ComponentProps<'button'> {
  /** Worth a look: a limit comes near, nobody is asked any more. */
  isWarning?: boolean
}

/** One thing that the row under the message box says. Pressed, it tells more; without a click it is plain text. */
export function StatusChip({ isWarning, className, title, children, ...props }: StatusChipProps) {
  const look = classes(styles.chip, isWarning && styles.warning, className)
  if (!props.onClick) {
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: for fingers, which can't hover
      <span className={look} title={title} onClick={() => tellFingers(title)}>
        {children}
      </span>
    )
  }
  return (
    <button
      type="button"
      className={look}
      title={title}
      // The message box keeps the keyboard.
      onMouseDown={event => event.preventDefault()}
      {...props}
    >
      {children}
    </button>
  )
}

/** They can't hover, and what can be pressed looks alike. */
function tellFingers(title: string | undefined): void {
  if (title && matchMedia('(pointer: coarse)').matches) showToast({ tone: 'info', text: title })
}

/** What follows it stands at the right end of the row. */
export const StatusSpacer = () => <span className={styles.spacer} />
