import type { WindowRequests } from '../../bridge/types'
import { runProgramWithShell } from '../login-shell/login-shell'

const PULL_REQUEST_FIELDS = 'number,title,state,author,url'
const REPOSITORY_FIELDS = 'name,owner,url,description,defaultBranchRef'

/** Answers the windows' requests for single steps of GitHub's command-line program. */
export function registerGithubRequests(requests: WindowRequests): void {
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

const gh = (args: string[], cwd?: string) => runProgramWithShell('gh', args, { cwd })
