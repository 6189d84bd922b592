import { ChevronDown, ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'
import { classes } from '../../ui/classes'
import { useKeptFold } from './kept-folds'
import styles from './work.module.css'

interface FoldProps {
  /** What stands before its words, in place of an arrow that tells whether it is open. */
  icon?: ReactNode
  className?: string
  head: ReactNode
  /** Drawn only while it is open. */
  children(): ReactNode
}

/** One quiet line with more behind it. */
export function Fold({ icon, className, head, children }: FoldProps) {
  const [isOpen, toggle] = useKeptFold()
  return (
    <>
      <button
        type="button"
        className={classes(icon ? styles.tool : styles.head, className)}
        aria-expanded={isOpen}
        onClick={toggle}
      >
        {icon ?? <Arrow isOpen={isOpen} />}
        {head}
      </button>
      {isOpen && children()}
    </>
  )
}

export const Arrow = ({ isOpen }: { isOpen: boolean }) =>
  isOpen ? <ChevronDown size={14} /> : <ChevronRight size={14} />
