/*
 * Carries out what the panel asks of git. Staging and unstaging go through moveFiles: the file
 * moves on screen at once, git follows in the order of the presses, and a failure moves it back.
 * Pull, push, commit and reset go through inFolder, which waits for those moves, keeps the panel
 * busy and reads the folder anew at the end. The folder is taken at the press, before anything is
 * awaited, since the person may go on to another one meanwhile. Failures end up as the panel's
 * error text.
 */
import {
  type GitStatus,
  NO_BRANCH,
  type ReadStaged,
  type ResetLoss,
} from '../../../../shared/source-control/status'
import { errorWords } from '../../../../shared/text/error-words'
import { showMessageBox } from '../../model/message-box'
import { withoutStaged, withStaged } from './moved-files'
import {
  addMove,
  COMMITTING,
  changePanel,
  describeStaged,
  loadFolder,
  type Moves,
  placeInSight,
  readFolder,
  readPanel,
  statusInSight,
  takeBack,
  whileBusy,
} from './panel-state'

/** Does something in the folder on screen and reads it anew, also after a failure. Answers whether it worked. */
async function inFolder(step: (folder: string) => Promise<unknown>, otherwise: string): Promise<boolean> {
  const { folder, moves } = readPanel()
  if (folder === null) return false
  return whileBusy(async () => {
    let problem: string | null = null
    try {
      // Moves run one after the other, so the end of the last is the end of them all. It resolves
      // with the words of a failure and doesn't reject, so a failed move doesn't keep the step
      // from running; a commit checks for that itself in readStaged.
      if (moves.length > 0) await moves.at(-1)!.end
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

/** Has git stage files or take them back, one press after the other. */
async function moveFiles(
  shown: (status: GitStatus) => GitStatus,
  step: (folder: string) => Promise<unknown>,
  otherwise: string,
): Promise<void> {
  const { folder, moves } = readPanel()
  if (folder === null) return
  const run = async () => {
    // The list was read before addMove put this move in, so its last entry is the press before
    // this one. Waiting for it makes git work on one move at a time.
    await moves.at(-1)?.end
    try {
      await step(folder)
      return null
    } catch (error) {
      return errorWords(error) || otherwise
    }
  }
  const move = { shown, end: run(), isDone: false }
  changePanel({ error: null })
  addMove(move)
  const problem = await move.end
  // Marked on the object itself and not through the panel state, so nothing is drawn anew.
  // readFolder looks at it to drop the moves that git's next answer already holds.
  move.isDone = true
  if (problem) {
    takeBack(move)
    changePanel({ error: readPanel().folder === folder ? problem : `${folder}: ${problem}` })
  }
  // Of three quick presses, the first two to end still see an unfinished move and skip the
  // reading, and the last one reads for all three. If a failure has emptied the list, the test
  // holds as well and the reading takes place.
  if (readPanel().folder === folder && readPanel().moves.every(({ isDone }) => isDone)) await readFolder()
}

const stageFiles = (
  paths: readonly string[],
  step: (folder: string) => Promise<unknown>,
  otherwise: string,
) => moveFiles(status => withStaged(status, paths), step, otherwise)

export const handleStage = (path: string) =>
  stageFiles([path], folder => window.api.gitStage(folder, path), 'Failed to stage file')

export const handleUnstage = (path: string) =>
  moveFiles(
    status => withoutStaged(status, [path]),
    folder => window.api.gitUnstage(folder, path),
    'Failed to unstage file',
  )

export const handleStageAll = (paths: readonly string[]) =>
  stageFiles(paths, folder => window.api.gitStageFiles(folder, [...paths]), 'Failed to stage all files')

/** Files that still have conflict markers would be committed with them. */
export const handleStageResolved = (paths: readonly string[]) =>
  stageFiles(
    paths,
    async folder => {
      // This is the number of files left out. Throwing makes moveFiles take the whole move back on
      // screen, and the reading after it shows what git did stage.
      const left = await window.api.gitStageResolved(folder, [...paths])
      if (left === 0) return
      throw new Error(
        left === 1
          ? '1 file still has conflict markers and was not staged.'
          : `${left} files still have conflict markers and were not staged.`,
      )
    },
    'Failed to stage all files',
  )

export const handleUnstageAll = () =>
  moveFiles(
    status => withoutStaged(status, status.staged),
    folder => window.api.gitUnstageAll(folder),
    'Failed to unstage all files',
  )

export const handleStageAllChanges = () =>
  moveFiles(
    status => {
      // The lists come from the status passed in, not from the one at the press, as the move is
      // applied anew when git tells another status before it is done. Conflicted files are not
      // among them, so on screen they stay where they are.
      const { modified, untracked, deleted, created } = status
      return withStaged(status, [...modified, ...untracked, ...deleted, ...created])
    },
    folder => window.api.gitStageAll(folder),
    'Failed to stage all changes',
  )

const pushing = (push: () => Promise<unknown>) => whileBusy(push, 'Pushing…')

export function handlePush() {
  // Taken at the press and not inside the step, which may have to wait for moves first. For 400 ms
  // after a reading has replaced the status, placeInSight still gives the one before, which is
  // what the person had read.
  const read = placeInSight()
  return inFolder(folder => pushing(() => window.api.gitPush(folder, read)), 'Failed to push')
}

export function handlePull() {
  const read = placeInSight()
  return inFolder(
    folder => whileBusy(() => window.api.gitPull(folder, read && { branch: read.branch }), 'Pulling…'),
    'Failed to pull',
  )
}

interface CommitOptions {
  push: boolean
  /** The message is used up, whatever comes of the push. */
  onCommitted(): void
}

/** Commits what is in sight. */
export async function handleCommit(message: string, { push, onCommitted }: CommitOptions): Promise<void> {
  const { folder, moves, committing } = readPanel()
  const status = statusInSight()
  if (!status || message.trim() === '' || committing.includes(folder)) return
  const { branch, commit } = status
  // Without a branch, only that tells where the next one goes.
  const place = push || branch === NO_BRANCH ? { branch, commit } : { branch }
  // Set before anything is awaited, so a second press finds the folder in the list and returns
  // above.
  changePanel({ committing: [...committing, folder] })
  await inFolder(
    async folder => {
      const make = async () => {
        const staged = await readStaged(folder, status, moves)
        return window.api.gitCommit(folder, message, { ...staged, ...place })
      }
      // The folder leaves the list once the commit has ended, well or not, and before a push
      // begins. The list is read afresh here, since a commit in another folder may have joined or
      // left it meanwhile.
      const made = await whileBusy(make, COMMITTING).finally(() =>
        changePanel(({ committing }) => ({ committing: committing.filter(other => other !== folder) })),
      )
      // If the commit fails, neither this nor the push is reached and the message stays. Once it
      // is made, a failed push no longer keeps the message.
      onCommitted()
      if (push) await pushing(() => window.api.gitPushCommit(folder, branch, made))
    },
    push ? 'Failed to commit and push' : 'Failed to commit',
  )
}

/** What stood there, as git tells it once it has moved the last files. */
async function readStaged(folder: string, status: GitStatus, moves: Moves): Promise<ReadStaged> {
  // After a move, the status in sight still carries the stagedHash from before it, as withStaged
  // and withoutStaged copy that along. So git is asked again, and its new hash is taken only if
  // the staged files are those that were in sight. One failed move is enough to stop the commit.
  const { staged, stagedHash } = status
  if (moves.length === 0) return { staged, stagedHash }
  const problems = await Promise.all(moves.map(({ end }) => end))
  if (problems.some(Boolean)) throw new Error(problems.filter(Boolean).join('\n'))
  const now = await window.api.getGitStatus(folder)
  return { staged, stagedHash: now && describeStaged(now) === describeStaged(status) ? now.stagedHash : '' }
}

/** Goes back to a commit once the person knows what that takes away, in the folder that it was asked for in or nowhere. */
export async function handleReset(commit: string, isHard: boolean): Promise<void> {
  const { folder, status, commits } = readPanel()
  if (folder === null || !status) return
  try {
    // The first commit of the list is the newest that the person saw. It is there whenever a
    // listed commit was pressed.
    const read = { branch: status.branch, commit: commits[0]!.hash }
    const loss = await window.api.gitResetLoss(folder, commit, read)
    const isAgreed = await askToReset(describeLoss(loss, isHard), isHard)
    if (!isAgreed || readPanel().folder !== folder) return
    // The loss goes along, so the reset is told what the person agreed to. inFolder deals with
    // failures of its own step; the catch below is for those of working out the loss and asking.
    await inFolder(() => window.api.gitReset(folder, commit, isHard, loss), 'Failed to reset')
  } catch (error) {
    await loadFolder(errorWords(error) || 'Failed to reset')
  }
}

async function askToReset(detail: string, isHard: boolean): Promise<boolean> {
  // The answer is an index into the buttons, so 1 is Reset. A hard reset has Cancel as its
  // default, so confirming without a look deletes nothing.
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
  // Counts of 0 turn into false and are filtered out. A hard reset with 2 commits and 1 file gives
  // 'This deletes 2 commits and the uncommitted changes in 1 file.'
  const going = [
    commits > 0 && count(commits, 'commit'),
    files > 0 && `the uncommitted changes in ${count(files, 'file')}`,
  ].filter(Boolean)
  return going.length > 0 ? `This deletes ${going.join(' and ')}.` : 'Nothing is lost by it.'
}
