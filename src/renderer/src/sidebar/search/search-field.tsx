/*
 * Draws the query field and turns its keys into actions on the sidebar. What is typed goes to the
 * sidebar state and comes back as `query`, so no copy is kept here. Enter, Escape and the down
 * arrow are taken from the field; the arrow hands the focus to the list.
 */
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { returnFocusToSession } from '../../model/session-view/input-focus'
import { SearchField } from '../../ui/field'
import { changeSidebar, closeSearch, useSidebar } from '../sidebar-state'
import styles from './search.module.css'

interface SidebarSearchInputProps {
  query: string
  /** Opens the best match. */
  onSubmit(): void
}

export function SidebarSearchInput({ query, onSubmit }: SidebarSearchInputProps) {
  const requests = useSidebar(state => state.searchRequests)
  const field = useRef<HTMLInputElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: every request takes the keyboard into the field
  useEffect(() => {
    field.current!.focus()
    field.current!.select()
  }, [requests])
  // The function itself is returned as the cleanup, so it runs when the field goes away, not when
  // it appears.
  useEffect(() => returnFocusToSession, [])

  const keys: Record<string, (() => void) | undefined> = {
    Enter: onSubmit,
    Escape: closeSearch,
    ArrowDown: () => {
      // With nothing but blanks typed, the focus moves to a row before the search closes.
      goToRows(query.trim() !== '')
      if (!query.trim()) closeSearch()
    },
  }
  const handleKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to it. Keys without an entry
    // stay with the field.
    const act = event.nativeEvent.isComposing ? undefined : keys[event.key]
    if (!act) return
    event.preventDefault()
    act()
  }
  return (
    <div className={styles.field}>
      <SearchField
        ref={field}
        value={query}
        placeholder="Search projects and sessions"
        aria-label="Search projects and sessions"
        clearTitle="Clear search"
        onChange={event => changeSidebar({ query: event.target.value })}
        onKeyDown={handleKey}
        onClear={() => {
          changeSidebar({ query: '' })
          field.current!.focus()
        }}
      />
    </div>
  )
}

/** On to the list, where the arrow keys lead on: to the first thing found, or else to the session on screen. */
function goToRows(isSearching: boolean): void {
  const rows = 'aside [data-row-button]'
  // A search passes over the current row, so the first result wins. Without a current row the
  // first one is taken, and without rows nothing happens.
  const current = isSearching ? null : document.querySelector<HTMLElement>(`${rows}[aria-current="true"]`)
  const row = current ?? document.querySelector<HTMLElement>(rows)
  row?.focus()
}
