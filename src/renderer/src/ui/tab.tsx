import { X } from 'lucide-react'
import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { classes } from './classes'
import styles from './tab.module.css'

interface TabsProps extends ComponentProps<'div'> {
  /** Above panes, which have headers of their own. */
  isCompact?: boolean
}

/** What the row is called, and which tabs are in it, says a `TabList`: each tab has a button beside it, which is none. */
export const Tabs = ({ isCompact, className, ...props }: TabsProps) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: its tabs are what is pressed
  <div
    className={classes(styles.tabs, isCompact && styles.compact, className)}
    // A press beside them leaves the keyboard where it is.
    onMouseDown={event => (event.target as Element).closest('[role="tab"]') || event.preventDefault()}
    {...props}
  />
)

export const TabList = ({ label, ids }: { label: string; ids: readonly string[] }) => (
  <div role="tablist" aria-label={label} aria-owns={ids.map(elementIdOf).join(' ')} />
)

const elementIdOf = (id: string) => `tab-${id}`

interface TabProps extends Omit<ComponentProps<'div'>, 'id'> {
  /** By which the `TabList` names it. */
  id: string
  children: string
  /** Takes the place of the name while that is edited. */
  nameField?: ReactNode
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
  const { id, mark, isActive, isVisible, isPreview, isPlugin, className, children: name, ...others } = props
  const { nameField, end, closeTitle, onClose, ...tab } = others
  return (
    <div
      className={classes(styles.tab, isPlugin && styles.plugin, className)}
      data-active={isActive || undefined}
      data-visible={isVisible || undefined}
      data-preview={isPreview || undefined}
      {...tab}
    >
      <div
        role="tab"
        id={elementIdOf(id)}
        tabIndex={0}
        className={styles.press}
        aria-selected={isActive ?? false}
        aria-label={nameField ? name : undefined}
      >
        {mark}
        {!nameField && <span className={`truncate ${styles.name}`}>{name}</span>}
        {!nameField && end}
      </div>
      {nameField && <span className={styles.name}>{nameField}</span>}
      <button
        type="button"
        className={styles.close}
        aria-label={`Close tab ${name}`}
        title={closeTitle}
        onMouseDown={event => event.preventDefault()}
        onDoubleClick={event => event.stopPropagation()}
        onClick={event => {
          event.stopPropagation()
          onClose(event)
        }}
      >
        <X size={14} />
      </button>
    </div>
  )
}
