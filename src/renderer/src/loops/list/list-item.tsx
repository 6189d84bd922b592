import type { ComponentProps, ReactNode } from 'react'
import { RowButton } from '../../ui/rows/row'
import styles from './list.module.css'

interface ListItemProps extends Omit<ComponentProps<typeof RowButton>, 'onPress'> {
  mark: ReactNode
  name: string
  /** Behind the name. */
  end?: ReactNode
  below: ReactNode
  belowEnd?: ReactNode
  isActive: boolean
  /** It does nothing now. */
  isOff?: boolean
  /** Buttons that come with the pointer and the keyboard, over the end of the name. */
  actions?: ReactNode
  /** A button that is always there, under them. */
  action?: ReactNode
  onPress(): void
}

/** Two lines about something that is opened beside the list. */
export function ListItem(props: ListItemProps) {
  const { mark, name, end, below, belowEnd, isActive, isOff, actions, action, onPress, ...row } = props
  return (
    <div className={styles.item} data-active={isActive} data-off={isOff}>
      <RowButton className={styles.itemButton} aria-current={isActive} onPress={onPress} {...row}>
        {mark}
        <span className={`truncate ${styles.name}`}>{name}</span>
        {end && <span className={styles.end}>{end}</span>}
        <small className="truncate">{below}</small>
        {belowEnd && <small>{belowEnd}</small>}
      </RowButton>
      {actions && <span className={styles.actions}>{actions}</span>}
      {action && <span className={styles.action}>{action}</span>}
    </div>
  )
}

interface ListHeadProps {
  icon?: ReactNode
  end?: ReactNode
  children: string
}

export const ListHead = ({ icon, end, children }: ListHeadProps) => (
  <header className={styles.head}>
    {icon}
    <h2>{children}</h2>
    {end}
  </header>
)

export const ListNote = ({ children }: { children: string }) => <p className={styles.note}>{children}</p>
