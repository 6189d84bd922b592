import { type ReactNode, useRef, useState } from 'react'
import { Button } from '../../ui/button'
import { type LoopLayout, useLoopPageActive } from '../page-layout'
import styles from './list.module.css'
import { NarrowListDrawer } from './narrow-list-drawer'

interface ListBesideProps {
  layout: LoopLayout
  /** False while another tab of the page lies in front. */
  isShown?: boolean
  /** Names the list where it is a drawer. */
  label: string
  /** What stands in the narrow page's bar: the button of the drawer, and more at the right. */
  icon: ReactNode
  current: string
  count: number
  barEnd?: ReactNode
  list(drawer: ListDrawer): ReactNode
  children: ReactNode
}

/** What a list does to the drawer that it may be in. */
export interface ListDrawer {
  isOpen: boolean
  close(): void
  /** Closes it, and gives its button the keyboard. */
  leave(): void
}

/** A list beside what it opens; in a narrow page it comes as a drawer. */
export function ListBeside({
  layout,
  isShown = true,
  label,
  count,
  list,
  children,
  ...bar
}: ListBesideProps) {
  const { mode, listWidth } = layout
  const isNarrow = mode === 'collapsed'
  const active = useLoopPageActive()
  const [isOpen, setIsOpen] = useState(false)
  if (isOpen && !(isNarrow && isShown && active)) setIsOpen(false)
  const toggle = useRef<HTMLButtonElement>(null)
  const close = () => setIsOpen(false)
  const leave = () => {
    if (!isOpen) return
    close()
    toggle.current!.focus()
  }
  const shownList = list({ isOpen, close, leave })
  return (
    <div className={styles.split} data-narrow={isNarrow} data-shown={isShown}>
      {isNarrow ? (
        <div className={styles.bar}>
          <Button
            ref={toggle}
            kind="quiet"
            size="small"
            className={styles.toggle}
            icon={bar.icon}
            aria-expanded={isOpen}
            onClick={() => setIsOpen(!isOpen)}
          >
            <span className="truncate">{bar.current}</span>
            {count > 0 && <span className={styles.count}>({count})</span>}
          </Button>
          {bar.barEnd}
        </div>
      ) : (
        <nav className={styles.list} style={{ width: listWidth }} aria-label={label}>
          {shownList}
        </nav>
      )}
      <div className={styles.beside} inert={isOpen}>
        {children}
      </div>
      {isOpen && (
        <NarrowListDrawer label={label} onClose={leave}>
          {shownList}
        </NarrowListDrawer>
      )}
    </div>
  )
}
