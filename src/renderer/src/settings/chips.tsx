import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../ui/button'
import { useOnePress } from '../ui/one-press'
import { useKeptKeyboard } from '../ui/rows/kept-keyboard'
import styles from './chips.module.css'

/** Short entries of a list, one behind the other. */
export function Chips({ children }: { children: ReactNode }) {
  // Not to the next one: a key that is held too long would remove that, too, as would the second click of a double click.
  const keyboard = useKeptKeyboard((_, place) => () => place)
  return (
    <div className={styles.chips} tabIndex={-1} {...keyboard} {...useOnePress<HTMLDivElement>()}>
      {children}
    </div>
  )
}

interface ChipEntryProps {
  icon?: ReactNode
  title?: string
  isCode?: boolean
  /** The button's tooltip, and its name where that has to say more. */
  removeTitle?: string
  removeLabel?: string
  /** Without it, the entry stays. */
  onRemove?(): void
  children: ReactNode
}

export const ChipEntry = ({
  icon,
  title,
  isCode,
  removeTitle = 'Remove',
  removeLabel = removeTitle,
  onRemove,
  children,
}: ChipEntryProps) => (
  <span className={styles.chip} data-code={isCode} title={title}>
    {icon}
    {children}
    {onRemove && (
      <IconButton size="tiny" title={removeTitle} aria-label={removeLabel} onClick={onRemove}>
        <X size={12} />
      </IconButton>
    )}
  </span>
)
