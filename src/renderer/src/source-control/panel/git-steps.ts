import type { ResetLoss } from '../../../../shared/source-control/status'
import { errorWords } from '../../../../shared/text/error-words'
import { showMessageBox } from '../../model/message-box'
import { changePanel, loadFolder, readPanel, whileBusy } from './panel-state'

/** Does something in the folder on screen and reads it anew, also after a failure. Answers whether it worked. */
async function inFolder(step: (folder: string) => Promise<unknown>, otherwise: string): Promise<boolean> {
  const { folder } = readPanel()
  if (folder === null) return false
  return whileBusy(async () => {
    let problem: string | null = null
    try {
      await step(folder)
    } catch (error) {
      problem = errorWords(error) || otherwise
    }
    // The person may have gone on to another folder meanwhile.
    if (readPanel().folder === folder) await loadFolder(problem)
    else if (problem) changePanel({ error: `${folder}: ${problem}` })
    return problem === null
  })
}

const pushTo = (folder: string) => whileBusy(() => window.api.gitPush(folder), 'Pushing…')

export const handleStage = (path: string) =>
  inFolder(folder => window.api.gitStage(folder, path), 'Failed to stage file')

export const handleUnstage = (path: string) =>
  inFolder(folder => window.api.gitUnstage(folder, path), 'Failed to unstage file')

export const handleStageAll = (paths: readonly string[]) =>
  inFolder(folder => window.api.gitStageFiles(folder, [...paths]), 'Failed to stage all files')

/** Files that still have conflict markers would be committed with them. */
export const handleStageResolved = (paths: readonly string[]) =>
  inFolder(async folder => {
    const left = await window.api.gitStageResolved(folder, [...paths])
    if (left === 0) return
    throw new Error(
      left === 1
        ? '1 file still has conflict markers and was not staged.'
        : `${left} files still have conflict markers and were not staged.`,
    )
  }, 'Failed to stage all files')

export const handleUnstageAll = () =>
  inFolder(folder => window.api.gitUnstageAll(folder), 'Failed to unstage all files')

export const handleStageAllChanges = () =>
  inFolder(folder => window.api.gitStageAll(folder), 'Failed to stage all changes')

export const handlePush = () => inFolder(pushTo, 'Failed to push')
export const handlePull = () =>
  inFolder(folder => whileBusy(() => window.api.gitPull(folder), 'Pulling…'), 'Failed to pull')

interface CommitOptions {
  push: boolean
  /** The message is used up, whatever comes of the push. */
  onCommitted(): void
}

/** The folders with a commit under way, for which a repository's hooks may take long. */
const committing = new Set<string | null>()

/** Commits what is in sight. */
export async function handleCommit(message: string, { push, onCommitted }: CommitOptions): Promise<void> {
  const { folder, status } = readPanel()
  if (!status || message.trim() === '' || committing.has(folder)) return
  const { staged, stagedHash } = status
  await inFolder(
    async folder => {
      committing.add(folder)
      const commit = () => window.api.gitCommit(folder, message, { staged, stagedHash })
      await whileBusy(commit, 'Committing…').finally(() => committing.delete(folder))
      onCommitted()
      if (push) await pushTo(folder)
    },
    push ? 'Failed to commit and push' : 'Failed to commit',
  )
}

/** Goes back to a commit once the person knows what that takes away, in the folder that it was asked for in or nowhere. */
export async function handleReset(commit: string, isHard: boolean): Promise<void> {
  const { folder } = readPanel()
  if (folder === null) return
  try {
    const loss = await window.api.gitResetLoss(folder, commit)
    const isAgreed = await askToReset(describeLoss(loss, isHard), isHard)
    if (!isAgreed || readPanel().folder !== folder) return
    await inFolder(() => window.api.gitReset(folder, commit, isHard, loss), 'Failed to reset')
  } catch (error) {
    await loadFolder(errorWords(error) || 'Failed to reset')
  }
}

async function askToReset(detail: string, isHard: boolean): Promise<boolean> {
  const pressed = await showMessageBox({
    type: isHard ? 'warning' : 'question',
    title: 'Git Reset',
    message: isHard
      ? 'Reset to this commit. All changes will be deleted. Continue?'
      : 'Reset to this commit (keep changes). Continue?',
    detail,
    buttons: ['Cancel', 'Reset'],
    defaultId: isHard ? 0 : 1,
    cancelId: 0,
  })
  return pressed === 1
}

const count = (number: number, one: string) => `${number} ${one}${number === 1 ? '' : 's'}`

/** What the person agrees to lose. */
export function describeLoss({ commits, files }: ResetLoss, isHard: boolean): string {
  if (!isHard) return `${count(commits, 'commit')} will be taken back. What they changed stays, staged.`
  const going = [
    commits > 0 && count(commits, 'commit'),
    files > 0 && `the uncommitted changes in ${count(files, 'file')}`,
  ].filter(Boolean)
  return going.length > 0 ? `This deletes ${going.join(' and ')}.` : 'Nothing is lost by it.'
}
