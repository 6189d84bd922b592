import type { ReactNode } from 'react'
import { useKeptKeyboard } from '../ui/rows/kept-keyboard'
import styles from './entry.module.css'

/** A list that people add to, and take from: the keyboard stays in it. */
export function Entries({ children }: { children: ReactNode }) {
  // Not on another entry: a key that is held too long would do something with that, too.
  const keyboard = useKeptKeyboard((_, place) => () => place)
  return (
    <div tabIndex={-1} {...keyboard}>
      {children}
    </div>
  )
}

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

/** One thing of such a list: a machine, a plugin. */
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
