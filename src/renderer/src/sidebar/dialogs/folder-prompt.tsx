import type { KeyboardEvent } from 'react'
import { useEscapeKey } from '../escape-key'
import { ModalBox } from './modal-box'
import styles from './modal-box.module.css'

interface FolderPromptProps {
  onCreate(name: string): void
  onClose(): void
}

/** Asks for the name of a new folder. */
export function FolderPrompt({ onCreate, onClose }: FolderPromptProps) {
  useEscapeKey(onClose)
  const submit = ({ key, currentTarget, nativeEvent }: KeyboardEvent<HTMLInputElement>) => {
    if (key !== 'Enter' || nativeEvent.isComposing) return
    const name = currentTarget.value.trim()
    if (name) onCreate(name)
    onClose()
  }
  return (
    <ModalBox label="New Folder" onBackdropClick={onClose}>
      <h2 className={styles.title}>New Folder</h2>
      <input
        className="field"
        // biome-ignore lint/a11y/noAutofocus: the field is what the box is for
        autoFocus
        placeholder="Folder name"
        aria-label="Folder name"
        spellCheck={false}
        onKeyDown={submit}
      />
      <p className={styles.hint}>Press Enter to create, Escape to cancel</p>
    </ModalBox>
  )
}
