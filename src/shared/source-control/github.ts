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
