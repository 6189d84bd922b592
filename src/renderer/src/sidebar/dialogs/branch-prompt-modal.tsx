import { type FormEvent, useState } from 'react'
import { ModalBox } from './modal-box'
import styles from './modal-box.module.css'

interface BranchPromptModalProps {
  onSubmit(branchName: string): void
  onCancel(): void
}

/** Asks for the branch of a new worktree. */
export function BranchPromptModal({ onSubmit, onCancel }: BranchPromptModalProps) {
  const [branchName, setBranchName] = useState('')
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!branchName) return
    onSubmit(branchName)
    setBranchName('')
  }
  return (
    <ModalBox label="Enter Branch Name">
      <form className={styles.form} onSubmit={submit}>
        <h2 className={styles.title}>Enter Branch Name</h2>
        <input
          className="field"
          // biome-ignore lint/a11y/noAutofocus: the field is what the box is for
          autoFocus
          placeholder="feature/my-branch"
          aria-label="Branch name"
          spellCheck={false}
          value={branchName}
          onChange={event => setBranchName(event.target.value)}
        />
        <div className={styles.buttons}>
          <button type="button" className="button" onClick={onCancel}>
            Cancel
          </button>
          <button type="submit" className="button primary" disabled={!branchName}>
            Create
          </button>
        </div>
      </form>
    </ModalBox>
  )
}
