/*
 * Shows a bar for the picked sessions, with buttons to clear the picks, open the sessions side by
 * side or copy their ids. Both actions work on the picks that the filters leave visible, while
 * hidden ones are only counted. Clearing goes through the shared sidebar state and drops hidden
 * picks as well.
 */
import { Columns2, Copy, X } from 'lucide-react'
import { MAX_LINKED_SESSIONS } from '../../../../shared/organisation/session-links'
import { Button, IconButton } from '../../ui/button'
import { useCopying } from '../../ui/copying'
import { clearPicks } from '../sidebar-state'
import styles from './all-sessions.module.css'

const COPIED_VISIBLE_MS = 1500

interface SessionSelectionBarProps {
  /** The picked sessions that the filters show, as they were picked. */
  selected: readonly string[]
  /** How many picked ones they hide. */
  hiddenCount: number
  onShowSessions(sessionIds: readonly string[]): void
}

/** What can be done with several sessions at once. */
export function SessionSelectionBar({ selected, hiddenCount, onShowSessions }: SessionSelectionBarProps) {
  const { notice, copy } = useCopying(COPIED_VISIBLE_MS)
  // This text is both what gets copied and the key that ties a notice to the current picks. After
  // copying a and b, picking c changes the text, and the button says Copy IDs again.
  const ids = selected.join('\n')
  // Other sessions may be picked by now.
  const outcome = notice?.value === ids ? notice : null
  // Hidden picks alone keep the bar up, so they can still be cleared. The return has to stay below
  // the hook call.
  if (selected.length + hiddenCount === 0) return null
  // Only visible picks count here: one visible and three hidden leave the button disabled.
  const canShow = selected.length >= 2 && selected.length <= MAX_LINKED_SESSIONS
  return (
    <div className={styles.picks}>
      <div
        role="toolbar"
        aria-label="Selected sessions"
        className={styles.pickBar}
        onKeyDown={event => {
          // Escape on a button in the bar clears the picks and goes no further, so handlers higher
          // up do not act on the same press.
          if (event.key !== 'Escape') return
          event.stopPropagation()
          clearPicks()
        }}
      >
        <div>
          <span className="truncate">
            {selected.length} selected
            {hiddenCount > 0 && (
              <span
                className={styles.hiddenPicks}
                title="Picked, but the filter hides them: the buttons leave them out"
              >
                {` · ${hiddenCount} hidden by filter`}
              </span>
            )}
          </span>
          <IconButton
            size="tiny"
            title="Clear selection (Esc)"
            aria-label="Clear selection"
            onClick={clearPicks}
          >
            <X size={14} />
          </IconButton>
        </div>
        <div>
          <Button
            size="small"
            className={styles.pickAction}
            icon={<Columns2 size={14} />}
            disabled={!canShow}
            title={
              canShow ? 'Open these side by side' : `Side by side needs 2–${MAX_LINKED_SESSIONS} sessions`
            }
            onClick={() => onShowSessions(selected)}
          >
            <span className="truncate">Side by side</span>
          </Button>
          <Button
            size="small"
            className={styles.pickAction}
            icon={<Copy size={14} />}
            disabled={selected.length === 0}
            title="Copy the session IDs, one per line"
            onClick={() => copy(ids, 'session IDs')}
          >
            <span className="truncate">{outcome ? (outcome.ok ? 'Copied' : 'Copy failed') : 'Copy IDs'}</span>
          </Button>
        </div>
      </div>
    </div>
  )
}
