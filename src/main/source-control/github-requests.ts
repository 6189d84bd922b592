/*
 * Answers the windows' requests by running `gh` and handing back what it prints. Commands go
 * through `gh`, which turns a failure into an error with readable words; sign-in alone runs
 * through `GitHubSignIn`. What becomes of that error depends on the wrapper: `logged` logs it and
 * rejects, `asResult` also logs it but answers with `success: false`. The two requests for a named
 * branch first ask `whatIsMissing`, so that a missing program or login comes back with an error
 * type of its own.
 */
import type { WindowRequests } from '../../bridge/types'
import { getErrorMessage } from '../../shared/source-control/error-message'
import type { GitHubErrorType, SignInPrompt } from '../../shared/source-control/github'
import { hasCommitsToPush } from '../../shared/source-control/status'
import { runProgramWithShell } from '../login-shell/login-shell'
import type { CommandFailure } from '../login-shell/run-command'
import { checkBranchName } from './checkout'
import { GitHubSignIn, NOT_FOUND } from './github-sign-in'
import { asResult, logged } from './outcomes'
import { pushBranch } from './remotes'
import { placeAsRead, readStatus, readTracked } from './status'

const PULL_REQUEST_FIELDS = 'number,title,state,author,url'
const REPOSITORY_FIELDS = 'name,owner,url,description,defaultBranchRef'
const RUN_FIELDS = 'status,conclusion,name,headBranch,createdAt,url'

/** Answers what the windows ask of GitHub's command-line program. */
export function registerGitHubRequests(
  requests: WindowRequests,
  tellPage: (pageId: number, prompt: SignInPrompt) => void,
): void {
  // One for all windows: a login begun from one page aborts the one still running for another, and
  // a cancel from any page ends it.
  const signIn = new GitHubSignIn()
  requests.handle('ghAuthLogin', ({ pageId }) => signIn.run(prompt => tellPage(pageId, prompt)))
  requests.handle('ghCancelLogin', () => signIn.cancel())
  requests.handle('ghCheckAuth', async () => {
    try {
      const { stdout } = await gh(['auth', 'status'])
      return { authenticated: true, message: stdout }
    } catch (error) {
      // The words of this first failure are answered in either case; the second call only decides
      // `authenticated`.
      const { message } = error as Error
      // Without a network, the program takes each login for one that has ended.
      const authenticated = await gh(['api', 'user', '--silent']).then(
        () => false,
        (failure: Error) => failure.message.includes('error connecting to'),
      )
      return { authenticated, message }
    }
  })

  requests.handle('ghListPRs', (_, folder) =>
    logged('GitHub PR list error:', () => readJson(folder, 'pr', 'list', '--json', PULL_REQUEST_FIELDS)),
  )
  // Unlike the list of pull requests, a failure here is logged but answered with null, so the
  // window gets no reason.
  requests.handle('ghRepoView', (_, folder) =>
    logged('GitHub repo view error:', () =>
      readJson(folder, 'repo', 'view', '--json', REPOSITORY_FIELDS),
    ).catch(() => null),
  )
  requests.handle('ghWorkflowStatus', (_, folder) =>
    asResult('GitHub workflow status error:', () =>
      readJson(folder, 'run', 'list', '--json', RUN_FIELDS, '--limit', '10'),
    ),
  )

  requests.handle('ghCreatePR', (_, folder, title, body, read) =>
    logged('GitHub PR creation error:', async () => {
      // The result is dropped, so this matters only by throwing, which it must do before the pull
      // request exists.
      if (read) placeAsRead(await readTracked(folder), read)
      return { success: true as const, url: await createPullRequest(folder, title, body) }
    }),
  )
  requests.handle('ghMergePR', (_, folder, number) =>
    logged('GitHub PR merge error:', async () => {
      // The number becomes an argument: -1 would read as an option, and 1.5 or NaN names nothing.
      if (!Number.isSafeInteger(number) || number < 1) throw new Error(`There is no pull request ${number}`)
      const { stdout } = await gh(['pr', 'merge', String(number), '--merge'], folder)
      return { success: true as const, message: stdout }
    }),
  )
  requests.handle('ghPushBranch', async (_, folder, branch) => {
    // Stays outside `asResult`, which would give each failure the type `UNKNOWN_ERROR`.
    const missing = await whatIsMissing()
    if (missing) return missing
    return asResult('GitHub push error:', async () => {
      checkBranchName(branch)
      await pushBranch(folder, branch)
    })
  })
  requests.handle('ghCreatePRFromWorktree', async (_, folder, branch, title, body) => {
    const missing = await whatIsMissing()
    if (missing) return missing
    return asResult('GitHub PR creation error:', async () => {
      checkBranchName(branch)
      const status = await readStatus(folder)
      // With `--head`, `gh` doesn't push by itself, so commits have to be sent before the request
      // is made. A null status skips the push.
      if (status && hasCommitsToPush(status)) await pushBranch(folder, branch)
      return { url: await createPullRequest(folder, title, body, '--head', branch) }
    })
  })
}

/**
 * The description goes by the program's input: all accounts of the computer can read arguments, and systems limit them. An empty
 * one is one, too: without any, the program would ask for it.
 */
async function createPullRequest(folder: string, title: string, body: string, ...more: string[]) {
  const { stdout } = await gh(['pr', 'create', '--title', title, '--body-file', '-', ...more], folder, body)
  return stdout.trim()
}

/**
 * The order matters: without the program `auth status` fails too, and would be taken for a missing
 * login.
 */
async function whatIsMissing() {
  const refusal = (error: string, errorType: GitHubErrorType) => ({
    success: false as const,
    error,
    errorType,
  })
  try {
    await gh(['--version'])
  } catch {
    return refusal('GitHub CLI not found', 'GH_CLI_NOT_FOUND')
  }
  try {
    await gh(['auth', 'status'])
  } catch {
    return refusal('Not authenticated with GitHub', 'GH_NOT_AUTHENTICATED')
  }
  return null
}

async function readJson(folder: string, ...args: string[]) {
  return JSON.parse((await gh(args, folder)).stdout)
}

async function gh(args: string[], cwd?: string, input?: string) {
  try {
    return await runProgramWithShell('gh', args, { cwd, input })
  } catch (error) {
    const { code, message, stderr } = error as CommandFailure
    // Blank error output gives an empty string, so the failure's own message stands in. The cause
    // keeps the command and its details for the log.
    throw new Error(forPeople(code, stderr) || message, { cause: error })
  }
}

/** What the program itself says, without the command that it was given. */
function forPeople(code: CommandFailure['code'], words: string): string {
  if (code === NOT_FOUND) return getErrorMessage('GH_CLI_NOT_FOUND', undefined)
  if (words.includes('fatal: not a git repository')) return getErrorMessage('NOT_A_REPO', undefined)
  if (/must first push the current branch/.test(words)) {
    return 'This branch is not on GitHub yet. Push it first.'
  }
  // `ghCheckAuth` searches these words for "error connecting to", so they have to pass through
  // unchanged.
  return words.trim()
}
