import type { KeyboardEvent } from 'react'
import { Dialog, DialogTitle } from '../../ui/dialog'
import { FieldNote, TextField } from '../../ui/field'

interface FolderPromptProps {
  onCreate(name: string): void
  onClose(): void
}

/** Asks for the name of a new folder. */
export function FolderPrompt({ onCreate, onClose }: FolderPromptProps) {
  const submit = ({ key, currentTarget, nativeEvent }: KeyboardEvent<HTMLInputElement>) => {
    if (key !== 'Enter' || nativeEvent.isComposing) return
    const name = currentTarget.value.trim()
    if (name) onCreate(name)
    onClose()
  }
  return (
    <Dialog label="New Folder" onDismiss={onClose}>
      <DialogTitle>New Folder</DialogTitle>
      <TextField placeholder="Folder name" aria-label="Folder name" onKeyDown={submit} />
      <FieldNote>Press Enter to create, Escape to cancel</FieldNote>
    </Dialog>
  )
}
