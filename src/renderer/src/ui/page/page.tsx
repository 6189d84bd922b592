import { X } from 'lucide-react'
import { type ComponentProps, type ReactNode, useRef } from 'react'
import { IconButton } from '../button'
import styles from './page.module.css'
import { usePageTabEscape, usePageTabFocus } from './page-keyboard'

/** What every page of the window is given. */
export interface PageProps {
  /** It is in front. Otherwise it stays as it is and can't be seen. */
  active: boolean
  /** Closes its tab. */
  onClose(): void
  /** Shows the sessions again; the tab stays. */
  onBack(): void
  /** Shows one session, or several side by side. */
  onShowSessions(sessionIds: readonly string[]): void
}

interface FrameProps extends Omit<PageProps, 'onBack'>, Omit<ComponentProps<'section'>, 'title'> {
  icon?: ReactNode
  title: string
  /** The tooltip of the title. */
  titleNote?: string
  /** The page is too narrow for it. */
  hidesTitle?: boolean
  closeTitle?: string
  /** Names its tab to who can't see which one the button closes. */
  closeLabel?: string
  /** What Escape does, when nothing on the page or over it has a use for the key. Without it: nothing. */
  onBack?(): void
  /** Follows the title. */
  beside?: ReactNode
  /** Buttons that concern the whole page, at its right. */
  actions?: ReactNode
}

/** A page that covers the sessions, with its name and its way out. */
export function Page(props: FrameProps) {
  const {
    active,
    onClose,
    onBack,
    onShowSessions: _,
    icon,
    title,
    titleNote,
    hidesTitle,
    closeTitle = 'Close tab',
    closeLabel = `Close ${title}`,
    beside,
    actions,
    children,
    ...section
  } = props
  const root = useRef<HTMLElement>(null)
  usePageTabFocus(root, active)
  usePageTabEscape(root, active && onBack !== undefined, () => onBack?.())
  return (
    <section
      ref={root}
      className={styles.page}
      tabIndex={-1}
      aria-label={title}
      data-active={active}
      aria-hidden={!active}
      {...section}
    >
      <header className={styles.header}>
        <div className={styles.start}>
          {icon}
          {!hidesTitle && (
            <h1 className={styles.title} title={titleNote}>
              {title}
            </h1>
          )}
          {beside}
        </div>
        <div className={styles.actions}>
          {actions}
          <IconButton title={closeTitle} aria-label={closeLabel} onClick={onClose}>
            <X size={16} />
          </IconButton>
        </div>
      </header>
      <div className={styles.body}>{children}</div>
    </section>
  )
}
