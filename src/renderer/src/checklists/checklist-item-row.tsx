/*
 * One item of a checklist: a checkbox, and a text that turns into a field for editing. What is
 * checked or renamed is only requested here, and the row shows it once `item` changes. A renamed
 * text whose item has gone is added as a new item, and if that fails too, it is handed to
 * `onRefused`.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { CHECKLIST_TEXT_MAX, type ChecklistItem, cleanText } from '../../../shared/organisation/checklists'
import { IconButton } from '../ui/button'
import { Checkbox } from '../ui/choices'
import { draftAt } from '../ui/drafts'
import { ask } from './ask'
import { Editable } from './checklist-top'
import styles from './checklists.module.css'
import { EditField } from './edit-field'

interface ChecklistItemRowProps {
  checklistId: string
  item: ChecklistItem
  /** Hears what was written and has no place any more. */
  onRefused(text: string): void
}

export function ChecklistItemRow({ checklistId, item, onRefused }: ChecklistItemRowProps) {
  const { id, text, doneAt } = item
  const place = `checklist:${checklistId}:${id}`
  // A draft left at this item's place opens the field again at once.
  const [isEditing, setIsEditing] = useState(() => draftAt(place) !== null)
  const isDone = doneAt !== undefined
  const change = (next: { text?: string; done?: boolean }) =>
    ask(window.api.updateChecklistItem(checklistId, id, next))
  // Empty or unchanged text sends nothing, so clearing the field keeps the old words. Otherwise
  // the answer decides: only false, for an item that is gone, goes on to add the words anew. Null,
  // from a request that failed, ends here like a success.
  const rename = async (typed: string) => {
    const next = cleanText(typed)
    if (!next || next === text || (await change({ text: next })) !== false) return
    // Somebody has deleted the item meanwhile. The words stay.
    const isAdded = await ask(window.api.addChecklistItem(checklistId, next))
    if (!isAdded) onRefused(next)
  }
  return (
    <li className={styles.item} data-done={isDone}>
      <Checkbox
        checked={isDone}
        aria-label={`${isDone ? 'Uncheck' : 'Check'} “${text}”`}
        onChange={() => void change({ done: !isDone })}
      />
      {isEditing ? (
        <EditField
          value={text}
          place={place}
          aria-label="Item"
          maxLength={CHECKLIST_TEXT_MAX}
          onSave={typed => void rename(typed)}
          onLeave={() => setIsEditing(false)}
        />
      ) : (
        <>
          <Editable className={styles.text} title={text} onEdit={() => setIsEditing(true)}>
            {text}
          </Editable>
          <IconButton
            size="tiny"
            className={styles.deleteItem}
            title="Delete item"
            aria-label={`Delete “${text}”`}
            onClick={() => void ask(window.api.removeChecklistItem(checklistId, id))}
          >
            <Trash2 size={14} />
          </IconButton>
        </>
      )}
    </li>
  )
}
