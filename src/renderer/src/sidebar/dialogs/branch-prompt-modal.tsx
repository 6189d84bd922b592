/*
 * Asks for a branch name in a small form and hands it to onSubmit, starting with the refused name
 * if there is one.
 */
import { type FormEvent, useState } from 'react'
import { Button } from '../../ui/button'
import { TextField } from '../../ui/field'
import { Dialog, DialogButtons, DialogTitle } from '../../ui/layers/dialog'

interface BranchPromptModalProps {
  /** What was typed before, and why it could not be used. */
  refused?: string
  problem?: string
  onSubmit(branchName: string): void
  onCancel(): void
}

/** Asks for the branch of a new worktree. */
export function BranchPromptModal({ refused = '', problem, onSubmit, onCancel }: BranchPromptModalProps) {
  // The refused name is taken over when the dialog mounts; a later change of the prop doesn't
  // alter the text. The problem shows while the text equals the refused name, so the first edit
  // hides it and typing the same name again brings it back.
  const [branchName, setBranchName] = useState(refused)
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    if (!branchName) return
    onSubmit(branchName)
    setBranchName('')
  }
  return (
    <Dialog label="Enter Branch Name">
      <form onSubmit={submit}>
        <DialogTitle>Enter Branch Name</DialogTitle>
        <TextField
          placeholder="feature/my-branch"
          aria-label="Branch name"
          value={branchName}
          problem={branchName === refused ? problem : null}
          onChange={event => setBranchName(event.target.value)}
        />
        <DialogButtons>
          <Button onClick={onCancel}>Cancel</Button>
          <Button type="submit" kind="primary" disabled={!branchName}>
            Create
          </Button>
        </DialogButtons>
      </form>
    </Dialog>
  )
}
