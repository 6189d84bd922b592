/*
 * Two small forms, one for a new item and one for a new checklist, share a hook that empties the
 * field as soon as a text is sent. The text lives among the drafts under a place. Each form
 * supplies that place, the request and what Escape does.
 */
import { Plus } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { NEW_OWNER } from '../../../shared/drafts'
import { CHECKLIST_TEXT_MAX } from '../../../shared/organisation/checklists'
import { trimName } from '../../../shared/text/clean-line'
import { Button, IconButton } from '../ui/button'
import { readDraftText, useDraftText, writeDraft } from '../ui/drafts'
import { putCaretAtEnd, TextField } from '../ui/field'
import { ask } from './ask'
import styles from './checklists.module.css'

/** A text that goes at once, so that the next one can be typed right away. What was refused comes back. */
function useNewText(place: string, onAdd: (text: string) => Promise<boolean>, onCancel: () => void) {
  const [text, write] = useDraftText(place)
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    field.current!.focus()
    putCaretAtEnd(field.current!)
  }, [])
  const canAdd = trimName(text) !== ''
  // `onAdd` has to answer false for a failure and not reject, or the text would not come back.
  const add = async () => {
    field.current?.focus()
    if (!canAdd) return
    const adding = onAdd(text)
    write('')
    // The draft is read afresh, since more may have been typed while waiting: a refused "Milk" and
    // a later "Eggs" become "Milk Eggs". With nothing typed, the trailing space is trimmed.
    if (!(await adding)) write(`${text} ${readDraftText(place)}`.trimEnd())
  }
  const handleKey = (event: KeyboardEvent) => {
    // Enter and Escape belong to the input method while it is composing.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Enter') void add()
    if (event.key === 'Escape') onCancel()
  }
  return {
    canAdd,
    add,
    field: {
      ref: field,
      size: 'small',
      value: text,
      maxLength: CHECKLIST_TEXT_MAX,
      onChange: (event: React.ChangeEvent<HTMLInputElement>) => write(event.target.value),
      onKeyDown: handleKey,
    } as const,
  }
}

export function AddItem({ checklistId, onCancel }: { checklistId: string; onCancel(): void }) {
  const { canAdd, add, field } = useNewText(
    `checklist:${checklistId}`,
    async text => (await ask(window.api.addChecklistItem(checklistId, text))) === true,
    onCancel,
  )
  return (
    <div className={styles.add}>
      <TextField aria-label="New item" placeholder="Add an item…" {...field} />
      <IconButton size="tiny" title="Add item" disabled={!canAdd} onClick={() => void add()}>
        <Plus size={14} />
      </IconButton>
    </div>
  )
}

interface NewChecklistProps {
  onCreate(title: string): Promise<boolean>
  onCancel(): void
}

/** The place of the title that a new checklist is to have. */
export const NEW_CHECKLIST = `checklist:${NEW_OWNER}`

export function NewChecklist({ onCreate, onCancel }: NewChecklistProps) {
  const { canAdd, add, field } = useNewText(
    NEW_CHECKLIST,
    text => onCreate(text.trim()),
    () => {
      // Escape gives up the title for good. A draft left here would make ChecklistPanel open with
      // this form again.
      writeDraft(NEW_CHECKLIST, null)
      onCancel()
    },
  )
  return (
    <div className={styles.create}>
      <TextField aria-label="New checklist" placeholder="New checklist title…" {...field} />
      <Button disabled={!canAdd} onClick={() => void add()}>
        Create
      </Button>
    </div>
  )
}
