/*
 * Draws the search field of the map with a match counter and buttons for the previous and next
 * match. The search itself happens in the parent: it gets each change of the query and each step,
 * and gives back `count` and `index`.
 */
import { ChevronDown, ChevronUp } from 'lucide-react'
import type { KeyboardEvent, Ref } from 'react'
import { IconButton } from '../../ui/button'
import { SearchField } from '../../ui/field'
import { FIND_KEY, PREVIOUS_KEY } from '../keys'
import styles from './toolbar.module.css'

interface MapFindProps {
  field: Ref<HTMLInputElement>
  query: string
  onQuery(query: string): void
  /** How many sessions match. */
  count: number
  /** The one that is in sight. */
  index: number
  /**
   * Enter calls this even when `count` is 0, whereas the buttons are disabled then.
   */
  onStep(direction: 1 | -1): void
  /** Gives that one the keyboard. */
  onEnter(): void
}

/** Finds sessions by their names. */
export function MapFind({ field, query, onQuery, count, index, onStep, onEnter }: MapFindProps) {
  // Keys that are used here are stopped, so that handlers further up do not act on them too. The
  // rest pass through untouched: Escape clears a query first, and only in an empty field does it
  // reach the outer handlers.
  const handleKey = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') onStep(event.shiftKey ? -1 : 1)
    else if (event.key === 'ArrowDown' && count > 0) onEnter()
    else if (event.key === 'Escape' && query !== '') onQuery('')
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  // A query of spaces alone shows no counter or buttons, though Escape still clears it. `index`
  // counts from 0, so index 2 of 7 matches reads `3 / 7`.
  const isSearching = query.trim() !== ''
  return (
    <div className={styles.find}>
      <SearchField
        ref={field}
        className={styles.findField}
        placeholder={`Find in map (${FIND_KEY})`}
        aria-label="Find a session in the map"
        value={query}
        onChange={event => onQuery(event.target.value)}
        onClear={() => onQuery('')}
        onKeyDown={handleKey}
      />
      {isSearching && (
        <>
          <span className={styles.findCount} data-none={count === 0} role="status">
            {count === 0 ? 'No match' : `${index + 1} / ${count}`}
          </span>
          <IconButton
            size="small"
            title={`Previous match (${PREVIOUS_KEY})`}
            aria-label="Previous match"
            disabled={count === 0}
            onClick={() => onStep(-1)}
          >
            <ChevronUp size={14} />
          </IconButton>
          <IconButton
            size="small"
            title="Next match (Enter)"
            aria-label="Next match"
            disabled={count === 0}
            onClick={() => onStep(1)}
          >
            <ChevronDown size={14} />
          </IconButton>
        </>
      )}
    </div>
  )
}
