/*
 * Words the dialogs that come before a workspace or worktree is deleted, and tells whether a loss
 * has grown since the person agreed to it. The builders only return data: whoever calls them adds
 * onConfirm or shows the notice. A worktree's question is put together from sentences on its loss,
 * its memos and its folder, and small helpers turn counts and lists into English. When the loss
 * could not be read, the question warns of uncommitted files and commits in general.
 */
import { Fragment, type ReactNode } from 'react'
import { hasMemoWords } from '../../../../shared/memo'
import type { Result } from '../../../../shared/records/results'
import type { Workspace } from '../../../../shared/records/workspaces'
import type { WorktreeLoss } from '../../../../shared/records/worktree-loss'
import type { MessageBoxOptions } from '../message-box'
import type { Confirmation } from '../model'

type Question = Omit<Confirmation, 'onConfirm'>

/** How many ignored files the question names. */
const NAMED_FILES = 3

export function workspaceQuestion(workspace: Workspace): Question {
  const question = `Are you sure you want to delete the workspace “${workspace.name}”? This action cannot be undone.`
  return {
    title: 'Delete Workspace',
    message: `${question}${memoSentence(workspace)}\n\nThe folder ${workspace.path} stays where it is.`,
    confirmText: 'Delete',
    isDangerous: true,
  }
}

/** Asks before a worktree is deleted, and says what goes with it. */
export function worktreeQuestion(
  workspace: Workspace,
  loss: Result<WorktreeLoss>,
  isAskedAnew: boolean,
): Question {
  const { name, path, branchName } = workspace
  // The line breaks stand in a template string because JSX would fold those in plain text into a
  // space.
  return {
    title: `Delete worktree ${name}?`,
    message: (
      <>
        {isAskedAnew && 'Work went on there meanwhile. '}
        {loss.success ? lossSentences(loss.data) : unknownLoss(loss.error)}
        {memoSentence(workspace)}
        {`\n\nThe folder ${path} and the branch ${branchName} will be deleted.`}
      </>
    ),
    confirmText: 'Delete Worktree',
    isDangerous: true,
  }
}

/** Says that somebody has locked a worktree, which can't be deleted then. */
export function lockNotice({ name, path }: Workspace, reason: string): MessageBoxOptions {
  // An empty reason makes the && yield an empty string, so the sentence then ends right after
  // “locked”.
  return {
    type: 'warning',
    title: 'Delete Worktree',
    message: `“${name}” can't be deleted: it is locked${reason && `, with the words “${reason}”`}.`,
    detail: `If that is no longer needed, unlock it in a terminal: git worktree unlock "${path}"`,
    buttons: ['OK'],
  }
}

/** Says why a worktree can't be deleted. */
export function othersNotice({ name }: Workspace, others: readonly string[]): MessageBoxOptions {
  // Expects at least one entry: an empty list would get the plural wording and name nothing.
  const them = others.length === 1 ? 'it' : 'them'
  return {
    type: 'warning',
    title: 'Delete Worktree',
    message: `“${name}” can't be deleted yet: ${others.length === 1 ? 'another worktree or project lies' : 'other worktrees or projects lie'} in its folder.`,
    detail: `${others.join('\n')}\n\nDelete ${them} first. “Reload Worktrees” shows worktrees that aren't in the sidebar yet.`,
    buttons: ['OK'],
  }
}

/** Whether more would be lost now than the person agreed to. */
export function isMoreLost(now: Result<WorktreeLoss>, accepted: Result<WorktreeLoss>): boolean {
  // They agreed to lose whatever there is.
  if (!accepted.success) return false
  // The person agreed to a known loss, and now nobody knows how large it is. That counts as more.
  if (!now.success) return true
  const [data, before] = [now.data, accepted.data]
  // One larger part is enough, even if another shrank: going from 2 uncommitted files and 0
  // commits to 0 files and 1 commit is more. Workers and ignored files are compared by name, so
  // one worker in place of another counts, too.
  return (
    data.workers.some(name => !before.workers.includes(name)) ||
    data.uncommittedFiles > before.uncommittedFiles ||
    data.commits > before.commits ||
    data.unpushedCommits > before.unpushedCommits ||
    data.ignored.some(path => !before.ignored.includes(path))
  )
}

function lossSentences({
  workers,
  uncommittedFiles,
  commits,
  unpushedCommits,
  ignored,
}: WorktreeLoss): ReactNode {
  // A count of zero leaves false here, and the filter drops it, so that commas and “and” fall only
  // between real losses. 2 files, 0 commits and 1 unpushed commit give “2 uncommitted files and 1
  // commit of submodules that was never pushed”.
  const losses = [
    uncommittedFiles > 0 && <strong>{counted(uncommittedFiles, 'uncommitted file')}</strong>,
    commits > 0 && (
      <>
        <strong>{counted(commits, 'commit')}</strong>
        {` that ${commits === 1 ? 'is' : 'are'} on no other branch`}
      </>
    ),
    unpushedCommits > 0 && (
      <>
        <strong>{counted(unpushedCommits, 'commit')}</strong>
        {` of submodules that ${unpushedCommits === 1 ? 'was' : 'were'} never pushed`}
      </>
    ),
  ].filter(Boolean)
  // Ignored files are named even when nothing else is lost. The optional sentences bring their own
  // spaces, at the end for workers and at the start for ignored files.
  return (
    <>
      {workers.length > 0 && (
        <>
          {enumerated(workers.map(name => <strong key={name}>{name}</strong>))}
          {` still ${workers.length === 1 ? 'works' : 'work'} there. `}
        </>
      )}
      {losses.length > 0 ? (
        <>{enumerated(losses)} will be lost.</>
      ) : (
        'No uncommitted files and no commits will be lost.'
      )}
      {ignored.length > 0 && (
        <> Files that git ignores will be deleted, too: {enumerated(shortened(ignored))}.</>
      )}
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

/**
 * Counts sessions with a memo, not pages. The text starts with a space because it follows another
 * sentence directly, and is empty without memos.
 */
function memoSentence({ sessions }: Workspace): string {
  const memos = sessions.filter(hasMemoWords).length
  return memos === 0
    ? ''
    : ` ${counted(memos, 'memo')} will be deleted with ${memos === 1 ? 'its session' : 'their sessions'}.`
}

function shortened(paths: readonly string[]): ReactNode[] {
  // One path above the limit is still named, since “1 more” would take its place anyway: 4 paths
  // are all named, while 5 become 3 and “2 more”.
  const named = paths.length > NAMED_FILES + 1 ? paths.slice(0, NAMED_FILES) : paths
  const left = paths.length - named.length
  return [...named.map(path => <strong key={path}>{path}</strong>), ...(left > 0 ? [`${left} more`] : [])]
}

/** "a", "a and b", "a, b and c" */
function enumerated(items: readonly ReactNode[]): ReactNode {
  return items.map((item, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
    <Fragment key={index}>
      {index > 0 && (index === items.length - 1 ? ' and ' : ', ')}
      {item}
    </Fragment>
  ))
}

/**
 * Only for words whose plural takes an s. Zero is plural, too.
 */
const counted = (count: number, thing: string) => `${count} ${thing}${count === 1 ? '' : 's'}`
