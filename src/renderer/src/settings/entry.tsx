import type { ReactNode } from 'react'
import styles from './entry.module.css'

interface EntryProps {
  icon: ReactNode
  name: string
  /** Follows the name: a version, chips. */
  beside?: ReactNode
  /** At the right: its switch, or what adds it. */
  control?: ReactNode
  buttons?: ReactNode
  /** Below all of it. */
  more?: ReactNode
  /** It stays on the list, and is of no use for now. */
  isOff?: boolean
  /** Line by line, what there is to know. Where it is stands in a `code`. */
  children?: ReactNode
}

/** One thing of a list that people add to: a machine, a plugin. */
export const Entry = ({ icon, name, beside, control, buttons, more, isOff, children }: EntryProps) => (
  <article className={styles.entry} data-off={isOff || undefined}>
    {icon}
    <div className={styles.what}>
      <div className={styles.title}>
        <b className="truncate">{name}</b>
        {beside}
      </div>
      {children}
    </div>
    {control}
    {buttons && <div className={styles.buttons}>{buttons}</div>}
    {more}
  </article>
)
