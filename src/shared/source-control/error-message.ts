/**
 * Turns error types into sentences for the person; a type without an entry here falls through to
 * the raw error text.
 */
const MESSAGES: Readonly<Record<string, string | undefined>> = {
  GIT_NOT_FOUND: 'Git is not installed. Please install Git.',
  NOT_A_REPO: 'This workspace is not a Git repository.',
  BRANCH_EXISTS: 'Branch already exists. Please use a different name.',
  INVALID_BRANCH_NAME: 'Invalid branch name.',
  WORKTREE_EXISTS: 'Worktree already exists at this path.',
  GH_CLI_NOT_FOUND: 'GitHub CLI (gh) is not installed. Please install it and try again.',
  GH_NOT_AUTHENTICATED: 'Not authenticated with GitHub. Please login in settings.',
  NETWORK_ERROR: 'Network error. Please check your internet connection.',
}

/** What the person reads when git or GitHub refused something. */
export function getErrorMessage(errorType: string | undefined, error: string | undefined): string {
  // `||` also replaces an empty error text. "UNKNOWN_ERROR" with "timeout" gives "An error
  // occurred: timeout".
  return MESSAGES[errorType ?? ''] ?? `An error occurred: ${error || 'Unknown error'}`
}
