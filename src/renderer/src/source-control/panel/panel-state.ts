import { create } from 'zustand'
import type {
  PullRequest,
  RepositoryView,
  SignInPrompt,
  WorkflowRun,
} from '../../../../shared/source-control/github'
import type { Commit, GitStatus } from '../../../../shared/source-control/status'
import { errorWords } from '../../../../shared/text/error-words'

/** All but the toggles belongs to the folder, and is emptied with it. */
interface PanelState {
  isOpen: boolean
  folder: string | null
  status: GitStatus | null
  commits: readonly Commit[]
  /** How many readings and steps are under way. */
  busy: number
  /** What failed last. */
  error: string | null

  /** Null until it is known. */
  isSignedIn: boolean | null
  repository: RepositoryView | null
  pullRequests: readonly PullRequest[]
  runs: readonly WorkflowRun[]
  /** Why the folder's pull requests can't be told. */
  gitHubProblem: string | null
  signIn: 'off' | 'waiting' | SignInPrompt

  showsHistory: boolean
  showsGitHub: boolean
  showsRuns: boolean
}

const NOTHING_READ = {
  status: null,
  commits: [],
  error: null,
  repository: null,
  pullRequests: [],
  runs: [],
  gitHubProblem: null,
} satisfies Partial<PanelState>

export const usePanel = create<PanelState>(() => ({
  ...NOTHING_READ,
  isOpen: false,
  folder: null,
  busy: 0,
  isSignedIn: null,
  signIn: 'off',
  showsHistory: false,
  showsGitHub: false,
  showsRuns: false,
}))

export const readPanel = usePanel.getState
export const changePanel = usePanel.setState

export const openSourceControl = () => changePanel({ isOpen: true })
export const closeSourceControl = () => changePanel({ isOpen: false })

/** Shows another folder, and nothing of the one before. */
export function showFolder(folder: string | null): void {
  if (folder !== readPanel().folder) changePanel({ folder, ...NOTHING_READ })
}

/** Notes what was read of a folder, unless the panel has gone on to another. */
export function noteOf(folder: string | null, read: Partial<PanelState>): void {
  if (readPanel().folder === folder) changePanel(read)
}

/** Counts as busy until the step has ended. */
export async function whileBusy<Answer>(step: () => Promise<Answer>): Promise<Answer> {
  changePanel(({ busy }) => ({ busy: busy + 1 }))
  try {
    return await step()
  } finally {
    changePanel(({ busy }) => ({ busy: busy - 1 }))
  }
}

let readings = 0

/** Reads the folder anew. What failed before it may stay in sight meanwhile. */
export function loadFolder(error: string | null = null): Promise<void> {
  const { folder } = readPanel()
  if (folder === null) return Promise.resolve()
  const reading = ++readings
  /** A newer reading may have overtaken this one. */
  const note = (read: Partial<PanelState>) => {
    if (reading === readings) noteOf(folder, read)
  }
  changePanel({ error })
  return whileBusy(async () => {
    const history = window.api.gitLog(folder).then(
      commits => note({ commits }),
      failure => console.error('Failed to load git history:', failure),
    )
    try {
      note({ status: await window.api.getGitStatus(folder) })
    } catch (failure) {
      note({ error: [error, errorWords(failure) || 'Failed to load git status'].filter(Boolean).join('\n') })
    }
    await history
  })
}
