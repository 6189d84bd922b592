import { X } from 'lucide-react'
import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { classes } from './classes'
import styles from './tab.module.css'

interface TabsProps extends ComponentProps<'div'> {
  /** Above panes, which have headers of their own. */
  isCompact?: boolean
}

export const Tabs = ({ isCompact, className, ...props }: TabsProps) => (
  <div
    role="tablist"
    className={classes(styles.tabs, isCompact && styles.compact, className)}
    // A press beside them leaves the keyboard where it is.
    onMouseDown={event => (event.target as Element).closest('[role="tab"]') || event.preventDefault()}
    {...props}
  />
)

interface TabProps extends ComponentProps<'div'> {
  /** A session's status, a page's picture. */
  mark?: ReactNode
  isActive?: boolean
  /** Shown in a pane beside the active one. */
  isVisible?: boolean
  /** It gives way to the next one that is looked at. */
  isPreview?: boolean
  /** A page that a plugin brought. */
  isPlugin?: boolean
  /** Between the name and the button. */
  end?: ReactNode
  closeTitle: string
  onClose(event: MouseEvent): void
}

export function Tab(props: TabProps) {
  const { mark, isActive, isVisible, isPreview, isPlugin, className, children, ...others } = props
  const { end, closeTitle, onClose, ...tab } = others
  return (
    <div
      role="tab"
      tabIndex={0}
      className={classes(styles.tab, isPlugin && styles.plugin, className)}
      aria-selected={isActive ?? false}
      data-active={isActive || undefined}
      data-visible={isVisible || undefined}
      data-preview={isPreview || undefined}
      {...tab}
    >
      {mark}
      <span className={`truncate ${styles.name}`}>{children}</span>
      {end}
      {/* For the pointer only: nothing that is pressed may lie in a tab, whose menu and shortcut close it, too. */}
      <span
        aria-hidden
        className={styles.close}
        title={closeTitle}
        onMouseDown={event => event.preventDefault()}
        onDoubleClick={event => event.stopPropagation()}
        onClick={event => {
          event.stopPropagation()
          onClose(event)
        }}
      >
        <X size={14} />
      </span>
    </div>
  )
}
