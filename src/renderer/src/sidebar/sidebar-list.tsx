import { type ComponentProps, type RefObject, useEffect, useRef } from 'react'
import { isEndingHere } from '../model/ending/end-sessions'
import { useWindow } from '../model/model'
import { wentByPress } from '../ui/aim'
import { useKeptKeyboard } from '../ui/rows/kept-keyboard'
import { rowsIn, stepThroughRows } from '../ui/rows/row'
import { useDragAutoScroll } from './drag-scroll'
import { leaveKeyboard } from './keep-keyboard'
import { ROW } from './one-stop'
import styles from './sidebar.module.css'
import { closeSearch } from './sidebar-state'

interface SidebarListProps extends ComponentProps<'div'> {
  ref?: RefObject<HTMLDivElement | null>
}

const LIST = 'data-sidebar-list'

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
  /** Of the row that had the keyboard last. */
  const place = useRef(0)
  const keyboard = useKeptKeyboard((focused, list) => {
    const row = focused.closest(ROW)
    if (row) place.current = allRows(list).findIndex(button => button.parentElement === row)
    return () => {
      // After a new name, the session has it.
      if (focused.matches(':read-write')) return null
      const rows = allRows(list)
      return isOwnDoing(focused) ? (rows[place.current] ?? rows.at(-1) ?? list) : list
    }
  })
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: takes keys from the rows' buttons
    <div
      ref={list}
      className={styles.list}
      tabIndex={-1}
      {...{ [LIST]: '' }}
      onKeyDown={event => {
        const { target, currentTarget } = event
        stepThroughRows(event, allRows(currentTarget), target === currentTarget ? place.current : undefined)
        onKeyDown?.(event)
        if (event.key === 'Escape' && !event.defaultPrevented) leave(event.target)
      }}
      {...keyboard}
      {...props}
    />
  )
}

/** The playgrounds have a list of their own. */
const allRows = (list: HTMLElement) => rowsIn(list.closest('aside')!)

/** A question, and git, may take their time. */
function isOwnDoing(lost: HTMLElement): boolean {
  const { sessionItem, workspaceItem } =
    lost.closest<HTMLElement>('[data-session-item], [data-workspace-item]')?.dataset ?? {}
  return wentByPress(lost) || isEndingHere(sessionItem ?? workspaceItem ?? '')
}

/** Who goes from row to row stays there, whatever comes on screen meanwhile. */
export const isAmongRows = () => document.activeElement?.closest(`[${LIST}]`) != null

/** Back to the session, from a row or the list itself. */
function leave(target: EventTarget): void {
  if (!(target instanceof HTMLElement) || !target.matches(`[data-row-button], [${LIST}]`)) return
  closeSearch()
  leaveKeyboard()
}
