/*
 * Offers the relation filters as a radio group, each with its number of sessions. Only the chosen
 * button can be reached with Tab; the arrow keys, Home and End choose another one and move the
 * focus along.
 */
import type { KeyboardEvent } from 'react'
import type { RelationPart } from '../../../../shared/organisation/related-parts'
import { SegmentGroup } from '../../ui/choices'
import { RELATION_FILTERS } from '../relation-filters'
import styles from './toolbar.module.css'

interface RelationFilterProps {
  value: RelationPart
  counts: Readonly<Record<RelationPart, number>>
  onChange(value: RelationPart): void
}

/** Which of the sessions around one are shown. */
export function RelationFilter({ value, counts, onChange }: RelationFilterProps) {
  const step = (event: KeyboardEvent<HTMLElement>) => {
    const place = RELATION_FILTERS.findIndex(({ key }) => key === value)
    const next = placeAfterKey(event.key, place, RELATION_FILTERS.length)
    // Other keys keep their usual effect, Tab among them.
    if (next === null) return
    event.preventDefault()
    onChange(RELATION_FILTERS[next]!.key)
    // A new `tabIndex` does not move the focus, so it is moved by hand. The index fits only while
    // the group holds exactly one button per filter, in the same order.
    event.currentTarget.querySelectorAll('button')[next]!.focus()
  }
  return (
    <SegmentGroup label="Show relations" role="radiogroup" onKeyDown={step}>
      {RELATION_FILTERS.map(({ key, label, hint }) => (
        // biome-ignore lint/a11y/useSemanticElements: it looks like the other switches of the bar
        <button
          key={key}
          type="button"
          role="radio"
          aria-checked={key === value}
          tabIndex={key === value ? 0 : -1}
          title={hint}
          onClick={() => onChange(key)}
        >
          {label}
          <span className={styles.count}>{counts[key]}</span>
        </button>
      ))}
    </SegmentGroup>
  )
}

/**
 * The arrows wrap around. With five filters, right from place 4 gives 5 % 5 = 0, and left from
 * place 0 gives 4. Adding `count` matters there, as -1 % 5 is -1 in JavaScript.
 */
function placeAfterKey(key: string, place: number, count: number): number | null {
  if (key === 'ArrowRight' || key === 'ArrowDown') return (place + 1) % count
  if (key === 'ArrowLeft' || key === 'ArrowUp') return (place - 1 + count) % count
  if (key === 'Home') return 0
  return key === 'End' ? count - 1 : null
}
