import type { ReactNode } from 'react'
import { showInvisible } from '../../../shared/text/invisible'
import { classes } from './classes'
import styles from './path-words.module.css'
import { splitPath } from './split-path'

interface PathWordsProps {
  path: string
  className?: string
  title?: string
  /** Stands behind the name, such as a line's number. */
  children?: ReactNode
}

/** A file's path. Without room for all of it, the folder gives way: people look for the name. */
export function PathWords({ path, className, title, children }: PathWordsProps) {
  const [folder, name] = splitPath(showInvisible(path))
  return (
    <span className={classes(styles.path, className)} title={title}>
      <span className={`truncate ${styles.folder}`}>{folder}</span>
      <span className="truncate">{name}</span>
      {children}
    </span>
  )
}
