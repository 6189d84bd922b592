import type { KeyboardEvent } from 'react'
import { trimName } from '../../../../shared/text/clean-line'
import { FieldNote, TextField } from '../../ui/field'
import { Dialog, DialogTitle } from '../../ui/layers/dialog'

interface FolderPromptProps {
  title: string
  onCreate(name: string): void
  onClose(): void
}

/** Asks for the name of a new folder. */
export function FolderPrompt({ title, onCreate, onClose }: FolderPromptProps) {
  const submit = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    // Or the rest of the key press would reach the terminal, which has the keyboard again by then.
    event.preventDefault()
    const name = trimName(event.currentTarget.value)
    if (name) onCreate(name)
    onClose()
  }
  return (
    <Dialog label={title} onDismiss={onClose}>
      <DialogTitle>{title}</DialogTitle>
      <TextField placeholder="Folder name" aria-label="Folder name" onKeyDown={submit} />
      <FieldNote>Press Enter to create, Escape to cancel</FieldNote>
    </Dialog>
  )
}
