/*
 * A button line that shows or hides its children; while closed they are not mounted, so state
 * inside them is lost.
 */
import { ChevronDown, ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import styles from './plugins.module.css'

interface FoldProps {
  startsOpen?: boolean
  /** Stands first, in the place of the arrow. */
  icon?: ReactNode
  head: ReactNode
  children: ReactNode
}

/** One line with more behind it. */
export function Fold({ startsOpen = false, icon, head, children }: FoldProps) {
  // Read at mount only: a later change of startsOpen does nothing unless the caller also gives a
  // new key.
  const [isOpen, setIsOpen] = useState(startsOpen)
  const arrow = isOpen ? <ChevronDown size={14} /> : <ChevronRight size={14} />
  return (
    <>
      <button type="button" className={styles.fold} aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        {icon ?? arrow}
        {head}
        {icon && arrow}
      </button>
      {isOpen && children}
    </>
  )
}
