import type { WindowRequests } from '../../bridge/types'
import type { Outcome } from '../../shared/records/results'
import { git } from '../git'

/** Answers the windows' requests for single git steps in a workspace's folder. */
export function registerGitRequests(requests: WindowRequests): void {
  requests.handle('gitStage', (_, folder, file) =>
    done('Git stage error:', () => git(folder, 'add', '--', filePattern(file))),
  )
  requests.handle('gitStageFiles', (_, folder, files) =>
    done('Git stage files error:', () => git(folder, 'add', '--', ...files.map(filePattern))),
  )
  requests.handle('gitStageAll', (_, folder) =>
    done('Git stage all error:', () => git(folder, 'add', '--', '.')),
  )
  // Without "HEAD", which a repository lacks until its first commit.
  requests.handle('gitUnstage', (_, folder, file) =>
    done('Git unstage error:', () => git(folder, 'reset', '--', filePattern(file))),
  )
  requests.handle('gitUnstageAll', (_, folder) => done('Git unstage all error:', () => git(folder, 'reset')))
  requests.handle('gitCommit', (_, folder, message) =>
    done('Git commit error:', () => git(folder, 'commit', '-m', message)),
  )
  requests.handle('gitPull', (_, folder) => done('Git pull error:', () => git(folder, 'pull')))
  requests.handle('gitCheckout', (_, folder, branch) =>
    done('Git checkout error:', async () => {
      // Git would take it for an option.
      if (branch.startsWith('-')) throw new Error(`'${branch}' is not a valid branch name`)
      await git(folder, 'checkout', branch, '--')
    }),
  )
  requests.handle('gitMergeAbort', async (_, folder): Promise<Outcome> => {
    try {
      await git(folder, 'merge', '--abort')
      return { success: true }
    } catch (error) {
      console.error('Git merge abort error:', error)
      return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
    }
  })
}

/** The window tells the person of a failure; the log keeps it too. */
async function done(problem: string, step: () => Promise<unknown>): Promise<true> {
  try {
    await step()
    return true
  } catch (error) {
    console.error(problem, error)
    throw error
  }
}

/** Names a file as git's status does, from the repository's top folder, and taken letter by letter. */
function filePattern(path: string): string {
  return `:(top,literal)${path}`
}
