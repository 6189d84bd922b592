/*
 * Draws the bar above the map: the switch between all sessions and those around one, the picker
 * for the middle, the view and relation filters, the search field and the legend. The scope, the
 * filter and the counts belong to the parent, and changes go up through `onScope` and `onFilter`.
 * The only state here is whether the picker is open. Whether the bar is in its "around" form
 * follows from `center`, not from `scope.around`.
 */
import { ArrowLeft, ChevronDown } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { RelationPart } from '../../../../shared/organisation/related-parts'
import type { SessionEntry } from '../../../../shared/records/lists'
import type { MapScope } from '../../model/model'
import { IconButton } from '../../ui/button'
import { SegmentGroup, Segments } from '../../ui/choices'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { BACK_KEY } from '../keys'
import { CenterPicker } from './center-picker'
import { MapLegend } from './legend'
import { RelationFilter } from './relation-filter'
import styles from './toolbar.module.css'

interface MapBackProps {
  /** What it goes back to; null when there is nothing. */
  label: string | null
  onBack(): void
}

/** Shows again what the map showed before. */
export function MapBack({ label, onBack }: MapBackProps) {
  // Without a label the button stays in place but is disabled, and its tooltip says why.
  const words = label === null ? 'Back' : `Back to ${label}`
  return (
    <IconButton
      className={styles.back}
      title={label === null ? `Back (${BACK_KEY}) — no earlier center yet` : `${words} (${BACK_KEY})`}
      aria-label={words}
      disabled={label === null}
      onClick={onBack}
    >
      <ArrowLeft size={16} />
    </IconButton>
  )
}

interface MapToolbarProps {
  scope: MapScope
  /** The session in the middle. */
  center: SessionEntry | null
  /** What can be put there. */
  sessions: readonly SessionEntry[]
  /** The session on screen: it comes first when nothing is in the middle. */
  viewedId: string | null
  filter: RelationPart
  counts: Readonly<Record<RelationPart, number>>
  onScope(scope: MapScope): void
  onFilter(filter: RelationPart): void
  /**
   * Comes ready-made from the parent and is placed last before the legend in both forms of the
   * bar.
   */
  find: ReactNode
}

/** Which sessions the map shows, and how. */
export function MapToolbar(props: MapToolbarProps) {
  const { scope, center, sessions, viewedId, filter, counts, onScope, onFilter, find } = props
  const { view } = scope
  const [isPicking, setIsPicking] = useState(false)
  // Null stands for all sessions. The view is passed along because `onScope` takes a whole scope,
  // so a change of the middle keeps list or map as it was.
  const putInMiddle = (around: string | null) => onScope({ around, view })
  // With nothing in the middle and a session on screen, one press centers that session without
  // opening the picker. If a session is already in the middle, or none is on screen, the press
  // opens or closes the picker instead. So with `viewedId` at `s1`, the first press centers `s1`
  // and the next one offers the others.
  const pressAround = () => {
    if (center || viewedId === null) setIsPicking(!isPicking)
    else putInMiddle(viewedId)
  }
  return (
    <>
      <div className={styles.scope}>
        <SegmentGroup label="Which sessions">
          <button type="button" aria-pressed={!center} onClick={() => putInMiddle(null)}>
            All sessions
          </button>
          <button
            type="button"
            aria-pressed={center !== null}
            aria-expanded={isPicking}
            title={center ? 'Pick another session for the middle' : 'One session in the middle'}
            // A press on it closes the picker by its own click, not as one outside.
            {...{ [SUBMENU_ATTRIBUTE]: 'center' }}
            onClick={pressAround}
          >
            <span className={`truncate ${styles.center}`}>
              Around {center ? <b>{center.session.name}</b> : 'this session'}
            </span>
            {center && <ChevronDown size={12} />}
          </button>
        </SegmentGroup>
        {isPicking && (
          <CenterPicker
            sessions={sessions}
            centerId={center?.session.id ?? null}
            onPick={putInMiddle}
            onClose={() => setIsPicking(false)}
          />
        )}
      </div>
      {center ? (
        <>
          <Segments
            label="List or map"
            choices={VIEWS}
            value={view}
            onChange={view => onScope({ ...scope, view })}
          />
          <RelationFilter value={filter} counts={counts} onChange={onFilter} />
          <span className={styles.space} />
          {find}
        </>
      ) : (
        <>
          <span className={styles.total}>{sessions.length} sessions · who opened whom</span>
          {find}
        </>
      )}
      <MapLegend isAround={center !== null} />
    </>
  )
}

/**
 * Stands below the component that uses it, which works because it is read only at render. `as
 * const` keeps the values as the literals `list` and `map` rather than plain strings.
 */
const VIEWS = [
  { value: 'list', label: 'List' },
  { value: 'map', label: 'Map' },
] as const
