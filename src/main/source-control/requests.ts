import type { WindowRequests } from '../../bridge/types'
import type { Outcome } from '../../shared/records/results'
import { git } from '../git'
import { runProgramWithShell } from '../login-shell/login-shell'
import { checkBranchName, listBranches, mergeBranch } from './branches'

const PULL_REQUEST_FIELDS = 'number,title,state,author,url'
const REPOSITORY_FIELDS = 'name,owner,url,description,defaultBranchRef'

/** Answers the windows' requests for single steps of git, and of GitHub's command-line program. */
export function registerSourceControlRequests(requests: WindowRequests): void {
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
      checkBranchName(branch)
      await git(folder, 'checkout', branch, '--')
    }),
  )
  requests.handle('gitListBranches', (_, folder) => listBranches(folder))
  requests.handle('gitMerge', (_, folder, branch, into) => mergeBranch(folder, branch, into))
  requests.handle('gitMergeAbort', async (_, folder): Promise<Outcome> => {
    try {
      await git(folder, 'merge', '--abort')
      return { success: true }
    } catch (error) {
      console.error('Git merge abort error:', error)
      return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
    }
  })

  requests.handle('ghCheckAuth', async () => {
    try {
      const { stdout } = await gh(['auth', 'status'])
      return { authenticated: true, message: stdout }
    } catch (error) {
      return { authenticated: false, message: (error as Error).message }
    }
  })
  requests.handle('ghAuthLogin', async () => {
    try {
      const { stdout, stderr } = await gh(['auth', 'login', '--web'])
      return { success: true, message: stdout || stderr }
    } catch (error) {
      return { success: false, message: (error as Error).message }
    }
  })
  requests.handle('ghListPRs', async (_, folder) => {
    try {
      return JSON.parse((await gh(['pr', 'list', '--json', PULL_REQUEST_FIELDS], folder)).stdout)
    } catch (error) {
      console.error('GitHub PR list error:', error)
      throw error
    }
  })
  requests.handle('ghRepoView', async (_, folder) => {
    try {
      return JSON.parse((await gh(['repo', 'view', '--json', REPOSITORY_FIELDS], folder)).stdout)
    } catch (error) {
      console.error('GitHub repo view error:', error)
      return null
    }
  })
  requests.handle('ghMergePR', async (_, folder, number) => {
    try {
      if (!Number.isSafeInteger(number) || number < 1) throw new Error(`There is no pull request ${number}`)
      const { stdout } = await gh(['pr', 'merge', String(number), '--merge'], folder)
      return { success: true as const, message: stdout }
    } catch (error) {
      console.error('GitHub PR merge error:', error)
      throw error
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

const gh = (args: string[], cwd?: string) => runProgramWithShell('gh', args, { cwd })
