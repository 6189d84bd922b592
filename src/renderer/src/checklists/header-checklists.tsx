import { ListChecks } from 'lucide-react'
import { useEffect, useReducer, useRef } from 'react'
import { isComplete, localDateKey } from '../../../shared/organisation/checklists'
import { useWindow } from '../model/model'
import { viewedWorkspaceId } from '../model/on-screen'
import { useShortcutHint } from '../shortcuts/active-shortcuts'
import { Button } from '../ui/button'
import { SUBMENU_ATTRIBUTE } from '../ui/layers/close-on-outside'
import { useNow } from '../ui/use-now'
import { ChecklistPanel } from './checklist-panel'
import styles from './checklists.module.css'
import { useCurrentChecklist } from './current-checklist'
import { type DueWords, describeDue } from './due'
import { closeChecklists, toggleChecklists, useIsPanelOpen } from './panel-open'

interface HeaderChecklistsProps {
  /** The person hid the chip. The shortcut opens the panel all the same. */
  hidden: boolean
  compact: boolean
  onShowSession(sessionId: string): void
}

/** How far the checklist is that the person looks at; pressed, it opens all of them. */
export function HeaderChecklists({ hidden, compact, onShowSession }: HeaderChecklistsProps) {
  const activeWorkspaceId = useWindow(viewedWorkspaceId)
  const isOpen = useIsPanelOpen()
  const current = useCurrentChecklist(activeWorkspaceId, isOpen)
  const chip = useRef<HTMLButtonElement>(null)
  useResizes(isOpen)

  const todayKey = localDateKey(new Date(useNow()))
  const { checklist } = current
  const isDone = checklist !== null && isComplete(checklist)
  const due = checklist?.due && !isDone ? describeDue(checklist.due, todayKey) : null
  const hint = useShortcutHint()
  const done = checklist?.items.filter(item => item.doneAt).length
  const total = checklist?.items.length
  const about = checklist && [
    ` — ${checklist.title} · ${done}/${total}`,
    isDone ? ' · done' : '',
    due ? ` · due ${due.label} (${checklist.due})` : '',
  ]
  return (
    <>
      {!hidden && (
        <Button
          ref={chip}
          kind="quiet"
          size="small"
          className={styles.chip}
          data-compact={compact}
          icon={<ListChecks size={compact ? 14 : 16} />}
          title={hint(`Checklists${about?.join('') ?? ''}`, 'toggleChecklists')}
          aria-label={checklist ? `Checklists — ${done} of ${total} done` : 'Checklists'}
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          // A press on it closes the panel by its own click, not as one outside.
          {...{ [SUBMENU_ATTRIBUTE]: 'checklists' }}
          onClick={toggleChecklists}
        >
          {checklist && (
            <span data-done={isDone}>
              {done}/{total}
            </span>
          )}
          {due && <DueDot due={due} />}
        </Button>
      )}
      {isOpen && (
        <ChecklistPanel
          current={current}
          activeWorkspaceId={activeWorkspaceId}
          todayKey={todayKey}
          anchor={chip}
          onShowSession={onShowSession}
          onClose={closeChecklists}
        />
      )}
    </>
  )
}

const DueDot = ({ due: { label, tone } }: { due: DueWords }) => (
  <i className={styles.dueDot} data-due={tone} role="img" aria-label={`Due ${label}`} />
)

/** Draws the chip again whenever the window changes its size, and with it the panel in its place. */
function useResizes(isOpen: boolean): void {
  const [, draw] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (!isOpen) return
    window.addEventListener('resize', draw)
    return () => window.removeEventListener('resize', draw)
  }, [isOpen])
}
