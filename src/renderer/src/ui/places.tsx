import type { ComponentProps, ReactNode } from 'react'
import { classes } from './classes'
import { useOnePress } from './one-press'
import styles from './places.module.css'

/** Parts of a page that hold others. */

interface PopoverProps extends ComponentProps<'div'> {
  title: string
  /** How much there is of it, behind the title. */
  note?: ReactNode
  /** At the right of the title: what concerns all that is listed. */
  action?: ReactNode
}

/** More than a menu, less than a dialog. Its host places it, and closes it with `useCloseOnOutside`. */
export const Popover = ({ title, note, action, className, children, ...props }: PopoverProps) => (
  <div role="dialog" aria-label={title} className={classes(styles.popover, className)} {...props}>
    <header className={styles.head}>
      <span>
        {title}
        {note && <span className={styles.headNote}> {note}</span>}
      </span>
      {action}
    </header>
    <div className={styles.list}>{children}</div>
  </div>
)

interface PopoverItemProps extends Omit<ComponentProps<'button'>, 'title'> {
  mark?: ReactNode
  /** Small and grey, under what it says. */
  detail?: ReactNode
}

export const PopoverItem = ({ mark, detail, className, children, ...props }: PopoverItemProps) => (
  <button type="button" className={classes(styles.item, className)} {...props}>
    {mark && <span className={styles.mark}>{mark}</span>}
    <span>
      {children}
      {detail && <small className={styles.detail}>{detail}</small>}
    </span>
  </button>
)

interface BannerProps {
  tone?: 'plain' | 'warning' | 'danger'
  mark?: ReactNode
  action?: ReactNode
  children: ReactNode
}

/** A line across what it is about, for as long as it is true: a lost connection, an edit from outside. */
export function Banner({ tone = 'plain', mark, action, children }: BannerProps) {
  const onePress = useOnePress<HTMLSpanElement>()
  return (
    <div role="status" className={classes(styles.banner, styles[tone])}>
      {mark}
      <span>{children}</span>
      {action && (
        <span className={styles.action} {...onePress}>
          {action}
        </span>
      )}
    </div>
  )
}

interface EmptyPlaceProps {
  title: string
  /** What will be here. */
  text?: ReactNode
  /** The one button that starts it, and another way at most. */
  children?: ReactNode
}

export const EmptyPlace = ({ title, text, children }: EmptyPlaceProps) => (
  <div className={styles.empty}>
    <div>
      <h1>{title}</h1>
      {text && <p>{text}</p>}
    </div>
    {children && <div className={styles.buttons}>{children}</div>}
  </div>
)
