/*
 * Shows how many sessions are in each state, with pills that filter the list by one state at a
 * time. The parent owns the filter: a click reports the new state through `onFilter`, and a click
 * on the lit pill or Escape reports null. Sessions at work are counted as plain text only.
 */
import type { KeyboardEvent } from 'react'
import type { CountedState } from '../../../../shared/session-screen-status'
import { useScreenStatusCounts, useScreenStatusOptions } from '../../model/pushed/screen-status'
import { FilterPill } from '../../ui/marks/labels'
import { leaveKeyboard } from '../keep-keyboard'
import styles from './toolbar.module.css'

export type StatusFilter = Exclude<CountedState, 'working'>

const PILLS: readonly { state: StatusFilter; words: string }[] = [
  { state: 'waiting', words: 'waiting for you' },
  { state: 'error', words: 'whose turn ended on an error' },
  { state: 'done', words: 'finished and not viewed yet' },
]

interface SidebarStatusSummaryProps {
  sessionIds: readonly string[]
  filter: StatusFilter | null
  onFilter(filter: StatusFilter | null): void
}

/** How many sessions want something. A press on a number shows only those. */
export function SidebarStatusSummary({ sessionIds, filter, onFilter }: SidebarStatusSummaryProps) {
  const counts = useScreenStatusCounts(sessionIds)
  // With this option off, the `done` pill is left out of the row.
  const { markUnseenDone } = useScreenStatusOptions()
  const showAll = () => {
    onFilter(null)
    // Only clearing gives up the keyboard. `handleKey` hears Escape just while a button inside has
    // it, so choosing a filter must not do the same.
    leaveKeyboard()
  }
  const handleKey = (event: KeyboardEvent) => {
    // Without a filter, Escape passes on to whoever listens further up. With one it is used up
    // here, so a single press doesn't do two things.
    if (event.key !== 'Escape' || filter === null) return
    event.stopPropagation()
    showAll()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys come from the buttons inside
    <div className={styles.place} onKeyDown={handleKey}>
      <div className={styles.summary}>
        {PILLS.filter(({ state }) => state !== 'done' || markUnseenDone).map(({ state, words }) => (
          <FilterPill
            key={state}
            state={state}
            count={counts[state]}
            isOn={filter === state}
            data-takes-keyboard
            aria-label={`${counts[state]} ${state}`}
            title={
              filter === state
                ? `Showing only ${state} — click or Esc to show all`
                : `Show only sessions ${words}`
            }
            onClick={() => (filter === state ? showAll() : onFilter(state))}
          >
            {state}
          </FilterPill>
        ))}
        <span className={styles.working} title="Sessions with an agent at work">
          {counts.working} working
        </span>
      </div>
    </div>
  )
}
