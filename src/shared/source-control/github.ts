/** What GitHub's command-line program says of a pull request. */
export interface PullRequest {
  number: number
  title: string
  state: 'OPEN' | 'CLOSED' | 'MERGED'
  author: { login: string }
  url: string
}

/** What it says of the folder's repository. */
export interface RepositoryView {
  name: string
  owner: { login: string }
  url: string
  description: string
  defaultBranchRef: { name: string }
}

/** What it says of a run of the repository's checks. */
export interface WorkflowRun {
  status: string
  conclusion: string | null
  name: string
  headBranch: string
  createdAt: string
  url: string
}

/** What the person needs to sign in: the code to type, and the address to type it at. */
export interface SignInPrompt {
  code: string
  address: string
}

export type GitHubErrorType = 'GH_CLI_NOT_FOUND' | 'GH_NOT_AUTHENTICATED' | 'UNKNOWN_ERROR'

export type GitHubOutcome = { success: true } | { success: false; error: string; errorType: GitHubErrorType }
