/*
 * Offers a new checklist, a copy for an agent, and deletion by two presses on the same button. The
 * first press arms the button and starts a timer that disarms it; the second, if it comes in time,
 * deletes.
 */
import { Plus } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { Checklist } from '../../../shared/organisation/checklists'
import { findWorkspace } from '../../../shared/records/lists'
import { useWindow } from '../model/model'
import { Button } from '../ui/button'
import { CopyButton } from '../ui/copy-button'
import { useOnePress } from '../ui/one-press'
import { ask } from './ask'
import styles from './checklists.module.css'
import { checklistForAgent } from './for-agent'

const DELETE_CONFIRM_MS = 3000

interface ChecklistActionsProps {
  checklist: Checklist
  isGone: boolean
  onNew(): void
  /** Before it goes. */
  onDelete(): void
}

/** What is done with the whole checklist. */
export function ChecklistActions({ checklist, isGone, onNew, onDelete }: ChecklistActionsProps) {
  const project = useWindow(model => findWorkspace(model.workspaces, checklist.workspaceId ?? null))
  // ChecklistPanel keys this component by checklist, so an armed button doesn't carry over to the
  // next one.
  const [isSure, setIsSure] = useState(false)
  const onePress = useOnePress<HTMLButtonElement>(isSure)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  // `isSure` is the value from before this press. At false the button is armed for 3000 ms; at
  // true it is disarmed, `onDelete` runs first, and then the request goes out. Clearing the timer
  // first keeps an earlier countdown from disarming a later press.
  const remove = () => {
    clearTimeout(timer.current)
    setIsSure(!isSure)
    if (isSure) {
      onDelete()
      void ask(window.api.removeChecklist(checklist.id))
    } else timer.current = setTimeout(setIsSure, DELETE_CONFIRM_MS, false)
  }
  return (
    <footer className={styles.actions}>
      <Button kind="quiet" size="small" icon={<Plus size={14} />} onClick={onNew}>
        New checklist
      </Button>
      {!isSure && !isGone && (
        <CopyButton
          kind="quiet"
          value={checklistForAgent(checklist, project?.name)}
          title="Copy this checklist with how an agent checks items off — paste it to an agent"
        >
          Copy for agent
        </CopyButton>
      )}
      {!isGone && (
        <Button
          {...onePress}
          kind="quiet"
          size="small"
          className={styles.delete}
          data-sure={isSure}
          title="Delete this checklist"
          onClick={remove}
        >
          {isSure ? 'Click again to delete' : 'Delete'}
        </Button>
      )}
    </footer>
  )
}
