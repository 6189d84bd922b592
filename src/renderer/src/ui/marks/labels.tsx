import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import type { SessionRole } from '../../../../shared/records/workspaces'
import { classes } from '../classes'
import styles from './labels.module.css'
import type { SessionState } from './status-dot'

/** Small things that say one word or number beside something else. */

export type ChipTone = 'good' | 'careful' | 'bad'

interface ChipProps {
  icon?: ReactNode
  /** How something stands. */
  tone?: ChipTone
  role?: SessionRole
  title?: string
  /** Makes it a button. */
  onClick?(event: MouseEvent): void
  children: ReactNode
}

/** What a session is for and about, a branch, a file. */
export function Chip({ icon, tone, role, title, onClick, children }: ChipProps) {
  const props = { className: styles.chip, 'data-tone': tone, 'data-role': role, title }
  if (!onClick) {
    return (
      <span {...props}>
        {icon}
        {children}
      </span>
    )
  }
  return (
    <button type="button" {...props} onClick={onClick}>
      {icon}
      {children}
    </button>
  )
}

interface BadgeProps {
  /** Nobody has seen what it counts. */
  isUnread?: boolean
  state?: SessionState
  /** On the corner of an icon button, which may be a small one. */
  isOnCorner?: boolean | 'small'
  children: number | string
}

/** How many there are: requests in the inbox, threads that wait. */
export const Badge = ({ isUnread, state, isOnCorner, children }: BadgeProps) => (
  <span
    className={classes(
      styles.badge,
      isUnread && styles.unread,
      isOnCorner && styles.onCorner,
      isOnCorner === 'small' && styles.small,
    )}
    data-state={state}
  >
    {children}
  </span>
)

interface FilterPillProps extends Omit<ComponentProps<'button'>, 'children'> {
  state: SessionState
  count: number
  /** The list is narrowed to them. */
  isOn?: boolean
  children: string
}

/** How many sessions are in a state; pressed, it narrows the list to them. */
export const FilterPill = ({ state, count, isOn = false, children, ...props }: FilterPillProps) => (
  <button
    type="button"
    className={styles.pill}
    data-state={state}
    aria-pressed={isOn}
    data-none={count === 0 && !isOn}
    disabled={count === 0 && !isOn}
    {...props}
  >
    <b>{count}</b> {children}
  </button>
)

/** A key to press, within a sentence. */
export const Key = ({ children }: { children: ReactNode }) => <kbd className={styles.key}>{children}</kbd>

/** The keys of an action, wherever it stands. */
export const Keys = ({ children }: { children: ReactNode }) => <kbd className={styles.keys}>{children}</kbd>
