/*
 * Words the question that comes before a worktree is deleted, and leaves onConfirm to the caller.
 * Whether the loss could be read decides between a sentence with counts and a general warning that
 * carries the error.
 */
import type { ReactNode } from 'react'
import type { Result } from '../../../../shared/records/results'
import type { Workspace } from '../../../../shared/records/workspaces'
import type { WorktreeLoss } from '../../../../shared/records/worktree-loss'
import type { Confirmation } from '../model'

/** Asks before a worktree is deleted, and says what goes with it. */
export function worktreeQuestion(
  { name, path, branchName }: Workspace,
  loss: Result<WorktreeLoss>,
): Omit<Confirmation, 'onConfirm'> {
  return {
    title: `Delete worktree ${name}?`,
    message: (
      <>
        {loss.success ? lossSentence(loss.data) : unknownLoss(loss.error)}
        {`\n\nThe folder ${path} and the branch ${branchName} will be deleted.`}
      </>
    ),
    confirmText: 'Delete Worktree',
    isDangerous: true,
  }
}

function lossSentence({ uncommittedFiles, commits }: WorktreeLoss): ReactNode {
  // Stays false at zero, which React renders as nothing, so the same value serves below as
  // condition and as content.
  const files = uncommittedFiles > 0 && <strong>{counted(uncommittedFiles, 'uncommitted file')}</strong>
  const own = commits > 0 && (
    <>
      <strong>{counted(commits, 'commit')}</strong>
      {` that ${commits === 1 ? 'is' : 'are'} on no other branch`}
    </>
  )
  if (!files && !own) return 'No uncommitted files and no commits will be lost.'
  // The “and” needs both parts: 2 files and 1 commit give “2 uncommitted files and 1 commit that
  // is on no other branch will be lost.”
  return (
    <>
      {files}
      {files && own && ' and '}
      {own} will be lost.
    </>
  )
}

function unknownLoss(reason: string): ReactNode {
  return (
    <>
      <strong>Uncommitted files</strong> and <strong>commits</strong> that are on no other branch will be
      lost.
      {` Orvane could not find out whether there are any: ${reason}`}
    </>
  )
}

const counted = (count: number, thing: string) => `${count} ${thing}${count === 1 ? '' : 's'}`
