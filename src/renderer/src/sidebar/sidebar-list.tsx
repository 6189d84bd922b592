import { type ComponentProps, type RefObject, useEffect, useRef } from 'react'
import { useWindow } from '../model/model'
import { stepThroughRows } from '../ui/rows/row'
import { useDragAutoScroll } from './drag-scroll'
import { leaveKeyboard } from './keep-keyboard'
import styles from './sidebar.module.css'
import { closeSearch } from './sidebar-state'

interface SidebarListProps extends ComponentProps<'div'> {
  ref?: RefObject<HTMLDivElement | null>
}

/** The scrolling part. It keeps the session on screen in sight, wherever that was chosen. */
export function SidebarList({ ref, onKeyDown, ...props }: SidebarListProps) {
  const own = useRef<HTMLDivElement>(null)
  const list = ref ?? own
  const activeSessionId = useWindow(model => model.activeSessionId)
  useEffect(() => {
    const row = activeSessionId && `[data-session-item="${CSS.escape(activeSessionId)}"]`
    if (row) list.current?.querySelector(row)?.scrollIntoView({ block: 'nearest' })
  }, [activeSessionId, list])
  useDragAutoScroll(list)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: takes keys from the rows' buttons
    <div
      ref={list}
      className={styles.list}
      onKeyDown={event => {
        stepThroughRows(event)
        onKeyDown?.(event)
        if (event.key === 'Escape' && !event.defaultPrevented) leave(event.target)
      }}
      {...props}
    />
  )
}

/** Back to the session, from a row or the list itself. */
function leave(target: EventTarget): void {
  if (!(target instanceof HTMLElement) || !target.matches('[data-row-button], [data-all-sessions]')) return
  closeSearch()
  leaveKeyboard()
}
