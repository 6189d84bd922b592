/*
 * Shows a checklist's project, due date and author, and lets the first two be changed. Changes go
 * to the main process through `ask`, and nothing is altered locally: the new values arrive with
 * the next `checklist`. The due date is the delicate one, as it is saved with a delay while it is
 * being typed, and again through the field's own save.
 */
import { Calendar, ChevronDown } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { type Checklist, isComplete } from '../../../shared/organisation/checklists'
import { findSession, findWorkspace } from '../../../shared/records/lists'
import { sortedWorkspaces } from '../model/display-order'
import { useWindow } from '../model/model'
import { Button } from '../ui/button'
import { SUBMENU_ATTRIBUTE } from '../ui/layers/close-on-outside'
import { Menu, MenuItem } from '../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../ui/layers/menu-point'
import { ask } from './ask'
import styles from './checklists.module.css'
import { describeDue, isSettledDue } from './due'
import { EditField } from './edit-field'

interface ChecklistFactsProps {
  checklist: Checklist
  todayKey: string
  onShowSession(sessionId: string): void
}

/** What it is about, when it is due and who made it. */
export function ChecklistFacts({ checklist, todayKey, onShowSession }: ChecklistFactsProps) {
  // Without a `createdBy`, or when no session is found for it, the author's button is left out.
  const author = useWindow(({ workspaces }) => findSession(workspaces, checklist.createdBy ?? null)?.session)
  return (
    <div className={styles.facts}>
      <ProjectChoice checklist={checklist} />
      <DueEditor checklist={checklist} todayKey={todayKey} />
      {author && (
        <Button
          kind="quiet"
          size="small"
          className={styles.author}
          title={`Go to ${author.name}`}
          onClick={() => onShowSession(author.id)}
        >
          <span className="truncate">by {author.name}</span>
        </Button>
      )}
    </div>
  )
}

function ProjectChoice({ checklist: { id, workspaceId } }: Pick<ChecklistFactsProps, 'checklist'>) {
  const workspaces = useWindow(sortedWorkspaces)
  // Both whether the menu is open and where: null means closed.
  const [at, setAt] = useState<MenuPoint | null>(null)
  const project = findWorkspace(workspaces, workspaceId ?? null)
  // Null takes the checklist out of its project.
  const choose = (next: string | null) => void ask(window.api.updateChecklist(id, { workspaceId: next }))
  return (
    <>
      <Button
        kind="quiet"
        size="small"
        className={styles.project}
        title="Project"
        aria-label={`Project: ${project?.name ?? 'No project'}`}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'checklist-project' }}
        onClick={event => setAt(at ? null : { ...menuPointBelow(event), byKeyboard: true })}
      >
        <span className="truncate">{project?.name ?? 'No project'}</span>
        <ChevronDown size={12} />
      </Button>
      {at && (
        <Menu kind="checklist-project" label="Project" at={at} width={210} onClose={() => setAt(null)}>
          <MenuItem checked={!project} onChoose={() => choose(null)}>
            No project
          </MenuItem>
          {workspaces.map(workspace => (
            <MenuItem
              key={workspace.id}
              checked={workspace === project}
              onChoose={() => choose(workspace.id)}
            >
              {workspace.name}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  )
}

/**
 * Every change starts this wait anew, so a date typed part by part isn't sent at each key.
 */
const DUE_SAVE_DELAY_MS = 600

function DueEditor({ checklist, todayKey }: Omit<ChecklistFactsProps, 'onShowSession'>) {
  const { id, due } = checklist
  // Null shows the button, the other two the field. How it was opened decides whether the picker
  // opens with it.
  const [editing, setEditing] = useState<'by mouse' | 'by keyboard' | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  // Reached from the timer and from the field's `onSave`. Clearing the timer first keeps a waiting
  // save from following one made directly.
  const save = (value: string) => {
    clearTimeout(timer.current)
    // An unchanged date sends nothing. A missing `due` counts as the empty value here, and an
    // empty value that gets through is sent as null, which removes the date.
    if (isSettledDue(value) && value !== (due ?? '')) {
      void ask(window.api.updateChecklist(id, { due: value || null }))
    }
  }
  if (editing) {
    return (
      <EditField
        type="date"
        className={styles.date}
        value={due ?? ''}
        aria-label="Due"
        // An open picker takes the keys from the field.
        onFocus={({ currentTarget }) => editing === 'by mouse' && showPicker(currentTarget)}
        onChange={({ currentTarget: { value, validity } }) => {
          clearTimeout(timer.current)
          // A half-typed date reads as an empty value with `badInput` set. Without this check, it
          // would pass for a cleared date.
          if (!validity.badInput) timer.current = setTimeout(save, DUE_SAVE_DELAY_MS, value)
        }}
        onSave={save}
        onLeave={() => {
          // A save that still waits is dropped here, so it can't go out after the field is left.
          clearTimeout(timer.current)
          setEditing(null)
        }}
      />
    )
  }
  // Stays falsy without a date, which gives "Set due" below. A complete checklist keeps its label
  // but loses the tone.
  const words = due && describeDue(due, todayKey)
  return (
    <Button
      kind="quiet"
      size="small"
      className={styles.due}
      data-due={words && !isComplete(checklist) ? words.tone : undefined}
      icon={<Calendar size={14} />}
      title={due ? `Due ${due} — click to change` : 'Set a deadline'}
      onClick={({ detail }) => setEditing(detail === 0 ? 'by keyboard' : 'by mouse')}
    >
      {words ? `Due ${words.label}` : 'Set due'}
    </Button>
  )
}

/** Some browsers have none, or open it only for a press. The field can be typed into all the same. */
function showPicker(field: HTMLInputElement): void {
  // A missing method throws just as a refused call does, so one catch covers both.
  try {
    field.showPicker()
  } catch {
    // As above.
  }
}
