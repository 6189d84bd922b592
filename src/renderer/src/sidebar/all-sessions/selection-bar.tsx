import { Columns2, Copy, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { MAX_LINKED_SESSIONS } from '../../../../shared/organisation/session-links'
import { Button, IconButton } from '../../ui/button'
import { clearPicks } from '../sidebar-state'
import styles from './all-sessions.module.css'

const COPIED_VISIBLE_MS = 1500
const COPY_WORDS = { ok: 'Copied', failed: 'Copy failed' }

interface SessionSelectionBarProps {
  /** The picked sessions that the filters show, as they were picked. */
  selected: readonly string[]
  /** How many picked ones they hide. */
  hiddenCount: number
  onShowSessions(sessionIds: readonly string[]): void
}

/** What can be done with several sessions at once. */
export function SessionSelectionBar({ selected, hiddenCount, onShowSessions }: SessionSelectionBarProps) {
  const { outcome, copy } = useCopyIds(selected)
  if (selected.length + hiddenCount === 0) return null
  const canShow = selected.length >= 2 && selected.length <= MAX_LINKED_SESSIONS
  return (
    <div className={styles.picks}>
      <div
        role="toolbar"
        aria-label="Selected sessions"
        className={styles.pickBar}
        onKeyDown={event => {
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
            onClick={copy}
          >
            <span className="truncate">{outcome ? COPY_WORDS[outcome] : 'Copy IDs'}</span>
          </Button>
        </div>
      </div>
    </div>
  )
}

function useCopyIds(ids: readonly string[]) {
  const text = ids.join('\n')
  const [copied, setCopied] = useState<{ text: string; outcome: keyof typeof COPY_WORDS } | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const copy = async () => {
    const outcome = await navigator.clipboard.writeText(text).then(
      () => 'ok' as const,
      error => {
        console.error('Failed to copy session IDs:', error)
        return 'failed' as const
      },
    )
    clearTimeout(timer.current)
    setCopied({ text, outcome })
    timer.current = setTimeout(setCopied, COPIED_VISIBLE_MS, null)
  }
  // Other sessions are picked now.
  return { copy, outcome: copied?.text === text ? copied.outcome : null }
}
