/*
 * Asks GitHub about the folder, acts there through window.api and notes the answers in the panel
 * state. What was read of a folder goes through noteOf with the folder taken at the start, so a
 * late answer doesn't land in another one. checkGitHubAuth is the shared reading, run again after
 * a pull request was made or a sign-in has ended. It catches its own failures, so its callers need
 * not.
 */
import { errorWords } from '../../../../shared/text/error-words'
import { changePanel, loadFolder, noteOf, placeInSight, readPanel, whileBusy } from './panel-state'

/** Reads whether the person is signed in, and what GitHub knows of the folder, if there is one. */
export async function checkGitHubAuth(): Promise<void> {
  const { folder } = readPanel()
  try {
    const { authenticated } = await window.api.ghCheckAuth()
    changePanel({ isSignedIn: authenticated })
    if (!authenticated || folder === null) return
    noteOf(folder, { repository: await window.api.ghRepoView(folder) })
    // The answers are noted one by one, so the repository can show before the lists are there. If
    // one of these calls throws, all three are emptied below, while runs without success leave the
    // earlier ones.
    noteOf(folder, { pullRequests: await window.api.ghListPRs(folder), gitHubProblem: null })
    const runs = await window.api.ghWorkflowStatus(folder)
    if (runs.success) noteOf(folder, { runs: runs.data })
  } catch (error) {
    console.error('GitHub auth check failed:', error)
    noteOf(folder, {
      repository: null,
      pullRequests: [],
      runs: [],
      gitHubProblem: lastLine(errorWords(error)),
    })
  }
}

export function refreshWorkflows(): Promise<void> {
  const { folder } = readPanel()
  if (folder === null) return Promise.resolve()
  return whileBusy(async () => {
    try {
      const runs = await window.api.ghWorkflowStatus(folder)
      // Thrown so that both kinds of failure reach the panel's error. The runs already listed
      // stay.
      if (!runs.success) throw new Error(runs.error)
      noteOf(folder, { runs: runs.data })
    } catch (error) {
      noteOf(folder, { error: errorWords(error) || 'Failed to load workflows' })
    }
  })
}

/** Answers whether it is there. */
export function handleCreatePR(title: string, body: string): Promise<boolean> {
  const { folder } = readPanel()
  const read = placeInSight()
  if (folder === null || title.trim() === '') return Promise.resolve(false)
  return whileBusy(async () => {
    try {
      await window.api.ghCreatePR(folder, title, body, read && { branch: read.branch })
    } catch (error) {
      if (readPanel().folder === folder) await loadFolder(errorWords(error) || 'Failed to create PR')
      return false
    }
    await checkGitHubAuth()
    return true
  })
}

/** Waits for the person, who goes on elsewhere meanwhile: the panel isn't busy. */
export async function handleGitHubLogin(): Promise<void> {
  changePanel({ signIn: 'waiting', error: null })
  // Listening starts before the login, or the code could come unheard.
  const stopListening = window.api.onGhSignIn(signIn => changePanel({ signIn }))
  try {
    const { success, message } = await window.api.ghAuthLogin()
    // The person may have cancelled it.
    if (!success && readPanel().signIn !== 'off') {
      changePanel({ error: ['GitHub login failed', lastLine(message)].filter(Boolean).join('\n') })
    }
  } catch (error) {
    changePanel({ error: errorWords(error) })
  } finally {
    // Listening ends before signIn goes back to 'off', or a late code could bring the prompt back.
    stopListening()
    changePanel({ signIn: 'off' })
  }
  await checkGitHubAuth()
}

export function cancelGitHubLogin(): void {
  // Set first, so that handleGitHubLogin finds 'off' when the login ends without success, and
  // reports nothing.
  changePanel({ signIn: 'off' })
  window.api.ghCancelLogin().catch(error => console.error('The sign-in could not be cancelled:', error))
}

const lastLine = (text: string) => text.trim().split('\n').at(-1)!
