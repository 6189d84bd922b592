/*
 * Binds git requests from the windows to the functions that carry them out. Steps that have
 * nothing to tell go through done, which repeats them while the repository is locked and answers
 * true. Steps whose answer matters are passed to logged, asResult or mergeBranch directly. Several
 * optional values are brought into one form of absence here before they are handed on.
 */
import type { WindowRequests } from '../../bridge/types'
import { git } from '../git'
import { abortMerge, listBranches, mergeBranch } from './branches'
import { checkOut } from './checkout'
import { readHistory, readResetLoss, reset } from './history'
import { readIdentity } from './identity'
import { readLooseCommits } from './loose-commits'
import { asResult, logged } from './outcomes'
import { pull, push, pushBranch } from './remotes'
import { commit, onceUnlocked, stage, stageAll, stageResolved, unstage, unstageAll } from './staging'
import { readStatus } from './status'

/**
 * Used only where the window names no limit; a limit of 0 is passed on as 0.
 */
const HISTORY_LENGTH = 20

/** Answers the windows' requests for single steps of git. */
export function registerSourceControlRequests(requests: WindowRequests): void {
  requests.handle('getGitStatus', (_, folder) => logged('Git status error:', () => readStatus(folder)))
  requests.handle('gitStage', (_, folder, file) => done('Git stage error:', () => stage(folder, [file])))
  requests.handle('gitStageFiles', (_, folder, files) =>
    done('Git stage files error:', () => stage(folder, files)),
  )
  // Waits out a lock by itself, since done would replace the number of files that still have
  // markers with true.
  requests.handle('gitStageResolved', (_, folder, files) =>
    logged('Git stage files error:', () => onceUnlocked(() => stageResolved(folder, files))),
  )
  requests.handle('gitStageAll', (_, folder) => done('Git stage all error:', () => stageAll(folder)))
  requests.handle('gitUnstage', (_, folder, file) => done('Git unstage error:', () => unstage(folder, file)))
  requests.handle('gitUnstageAll', (_, folder) => done('Git unstage all error:', () => unstageAll(folder)))
  // The answer is the commit's name, which done would drop. Without read, commit skips its check
  // for what was staged in the meantime.
  requests.handle('gitCommit', (_, folder, message, read) =>
    logged('Git commit error:', () => onceUnlocked(() => commit(folder, message, read ?? null))),
  )
  requests.handle('gitPush', (_, folder, read) => done('Git push error:', () => push(folder, read)))
  requests.handle('gitPushCommit', (_, folder, branch, commit) =>
    done('Git push error:', () => pushBranch(folder, branch, commit)),
  )
  requests.handle('gitPull', (_, folder, read) => done('Git pull error:', () => pull(folder, read)))

  requests.handle('gitLog', (_, folder, limit) =>
    logged('Git log error:', () => readHistory(folder, limit ?? HISTORY_LENGTH)),
  )
  requests.handle('gitResetLoss', (_, folder, commit, read) =>
    logged('Git reset error:', () => readResetLoss(folder, commit, read)),
  )
  // Only a literal true makes the reset a hard one, so a missing or null flag leaves it off.
  requests.handle('gitReset', (_, folder, commit, isHard, agreed) =>
    done('Git reset error:', () => reset(folder, commit, isHard === true, agreed ?? undefined)),
  )

  requests.handle('checkGitConfig', () => readIdentity())
  requests.handle('gitListBranches', (_, folder) =>
    logged('Git list branches error:', () => listBranches(folder)),
  )
  requests.handle('gitLooseCommits', (_, folder) =>
    logged('Git checkout error:', () => readLooseCommits(folder)),
  )
  requests.handle('gitCheckout', (_, folder, branch, left) =>
    done('Git checkout error:', () => checkOut(folder, branch, left ?? undefined)),
  )
  requests.handle('gitMerge', (_, folder, branch, into, left) =>
    mergeBranch(folder, branch, into ?? undefined, left ?? undefined),
  )
  requests.handle('gitMergeAbort', (_, folder) =>
    asResult('Git merge abort error:', async () => void (await abortMerge(folder))),
  )
  // Git refuses -d for a branch that isn't merged, while -D drops it regardless. The -- keeps a
  // name that begins with a dash from being read as an option.
  requests.handle('gitDeleteBranch', (_, folder, branch, force) =>
    asResult(
      'Git delete branch error:',
      async () => void (await onceUnlocked(() => git(folder, 'branch', force ? '-D' : '-d', '--', branch))),
    ),
  )
}

/**
 * The retry sits inside logged, so logged meets only the final failure and not each try that found
 * a lock. A step may run up to 20 times, 100 ms apart, so it must be fit to be started again from
 * the beginning.
 */
async function done(problem: string, step: () => Promise<unknown>): Promise<true> {
  await logged(problem, () => onceUnlocked(step))
  return true
}
