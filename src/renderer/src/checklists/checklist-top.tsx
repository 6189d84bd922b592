import { ChevronLeft, ChevronRight, X } from 'lucide-react'
import { useState } from 'react'
import { CHECKLIST_TEXT_MAX, type Checklist, cleanText } from '../../../shared/organisation/checklists'
import { IconButton } from '../ui/button'
import { draftAt } from '../ui/drafts'
import { ask } from './ask'
import styles from './checklists.module.css'
import type { CurrentChecklist } from './current-checklist'
import { EditField } from './edit-field'

interface ChecklistTopProps {
  checklist: Checklist
  current: CurrentChecklist
  /** Hears what was written and has no place any more. */
  onRefused(text: string): void
  onClose(): void
}

/** Its name, its place among the others, and the ways to them. */
export function ChecklistTop({ checklist: { id, title }, current, onRefused, onClose }: ChecklistTopProps) {
  const { checklists, index, page } = current
  const place = `checklist:${id}:title`
  const [isEditing, setIsEditing] = useState(() => draftAt(place) !== null)
  const rename = async (typed: string) => {
    const next = cleanText(typed)
    if (next && next !== title && !(await ask(window.api.updateChecklist(id, { title: next }))))
      onRefused(next)
  }
  const isOnly = checklists.length < 2
  return (
    <header className={styles.top}>
      <IconButton
        size="small"
        title="Previous checklist (←)"
        aria-label="Previous checklist"
        disabled={isOnly}
        onClick={() => page(-1)}
      >
        <ChevronLeft size={16} />
      </IconButton>
      {isEditing ? (
        <EditField
          value={title}
          place={place}
          aria-label="Checklist title"
          maxLength={CHECKLIST_TEXT_MAX}
          onSave={rename}
          onLeave={() => setIsEditing(false)}
        />
      ) : (
        <Editable
          className={styles.title}
          title={`${title} — double-click to rename`}
          onEdit={() => setIsEditing(true)}
        >
          {title}
        </Editable>
      )}
      <span className={styles.position}>
        {index + 1} / {checklists.length}
      </span>
      <IconButton
        size="small"
        title="Next checklist (→)"
        aria-label="Next checklist"
        disabled={isOnly}
        onClick={() => page(1)}
      >
        <ChevronRight size={16} />
      </IconButton>
      <IconButton size="small" title="Close checklists" onClick={onClose}>
        <X size={16} />
      </IconButton>
    </header>
  )
}

interface EditableProps {
  className?: string
  title: string
  onEdit(): void
  children: string
}

/** A text that a double-click opens for editing, and Enter where the keyboard is on it. */
export const Editable = ({ className = '', title, onEdit, children }: EditableProps) => (
  <button
    type="button"
    className={`truncate ${className}`}
    title={title}
    onClick={({ detail }) => detail === 0 && onEdit()}
    onDoubleClick={onEdit}
  >
    {children}
  </button>
)
