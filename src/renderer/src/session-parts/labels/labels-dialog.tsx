/*
 * Lets a person edit a draft of a session's labels and saves it as a whole. The fields come from
 * LABEL_FIELDS in the order of LABEL_NAMES, and their changes gather in local state until Save or
 * Enter passes them to onSave. A successful save is closed by the caller; a failed one leaves the
 * dialog open with the draft and a note.
 */
import { Fragment, useState } from 'react'
import { LABEL_NAMES, type LabelName, type SessionLabels } from '../../../../shared/records/labels'
import { Button } from '../../ui/button'
import { FieldNote } from '../../ui/field'
import { Dialog, DialogButtons, DialogTitle } from '../../ui/layers/dialog'
import { LABEL_FIELDS } from './label-fields'
import styles from './labels.module.css'

interface SessionLabelsDialogProps {
  sessionName: string
  labels: SessionLabels
  /** Tags of other sessions. */
  knownTags: readonly string[]
  /** Answers whether they are saved. */
  onSave(labels: SessionLabels): Promise<boolean>
  onCancel(): void
}

/** What a session is for, and words to find it by. */
export function SessionLabelsDialog(props: SessionLabelsDialogProps) {
  const { sessionName, knownTags, onSave, onCancel } = props
  // A copy from the opening: later changes to the session don't overwrite what is being edited.
  const [labels, setLabels] = useState(props.labels)
  const [isSaving, setIsSaving] = useState(false)
  const [hasFailed, setHasFailed] = useState(false)

  const save = async () => {
    // The disabled button isn't enough, since Enter in the tags field calls save directly.
    if (isSaving) return
    setHasFailed(false)
    setIsSaving(true)
    // A rejection becomes false, so a refusal and an exception end in the same note, and isSaving
    // is reset either way.
    const isSaved = await onSave(labels).catch(error => {
      console.error('[sidebar] role and tags could not be saved:', error)
      return false
    })
    setIsSaving(false)
    setHasFailed(!isSaved)
  }
  // Generic, so that the value, the editor and the change all belong to the same label.
  const field = <Name extends LabelName>(name: Name) => {
    const { caption, Field } = LABEL_FIELDS[name]
    // Builds on the latest state, so one field's change keeps what another has just set.
    const change = (value: SessionLabels[Name]) => setLabels(labels => ({ ...labels, [name]: value }))
    return (
      <Fragment key={name}>
        <h3 className={styles.caption}>{caption}</h3>
        <Field value={labels[name]} onChange={change} knownTags={knownTags} onEnter={save} />
      </Fragment>
    )
  }
  return (
    <Dialog label="Role and tags" width={384} onDismiss={onCancel}>
      <DialogTitle>
        <span className={styles.title} title={sessionName}>
          Role and tags — {sessionName}
        </span>
      </DialogTitle>
      {LABEL_NAMES.map(name => field(name))}
      <DialogButtons
        note={hasFailed && <FieldNote isProblem>Could not save — the session may have closed.</FieldNote>}
      >
        <Button onClick={onCancel}>Cancel</Button>
        <Button kind="primary" disabled={isSaving} onClick={save}>
          Save
        </Button>
      </DialogButtons>
    </Dialog>
  )
}
