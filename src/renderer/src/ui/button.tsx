import type { ComponentProps, ReactNode } from 'react'
import styles from './button.module.css'
import { classes } from './classes'

interface ButtonProps extends ComponentProps<'button'> {
  /** At most one primary button is in sight. Danger: something is lost. Quiet: words alone, beside something else. */
  kind?: 'plain' | 'primary' | 'danger' | 'quiet'
  size?: 'small' | 'medium' | 'large'
  /** At most 14 px. */
  icon?: ReactNode
}

export function Button({
  kind = 'plain',
  size = 'medium',
  icon,
  className,
  children,
  ...props
}: ButtonProps) {
  return (
    <button
      type="button"
      className={classes(styles.button, styles[kind], styles[size], className)}
      {...props}
    >
      {icon}
      {children}
    </button>
  )
}

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'title'> {
  /** Says what it does, as its tooltip and, unless there is an `aria-label`, to who can't see the picture. */
  title: string
  /** 28, 24 or 20 px. The smallest stand on something that is pressed itself. */
  size?: 'medium' | 'small' | 'tiny'
  isDanger?: boolean
  /** 16 px in the largest, 14 in the others. */
  children: ReactNode
}

/** A square with a picture only. */
export function IconButton({ size = 'medium', isDanger, className, ...props }: IconButtonProps) {
  const look = classes(styles.icon, styles[`icon-${size}`], isDanger && styles.loses, className)
  return <button type="button" className={look} aria-label={props.title} {...props} />
}
