import { useEffect, useState } from 'react'
import { create } from 'zustand'
import type {
  PullRequest,
  RepositoryView,
  SignInPrompt,
  WorkflowRun,
} from '../../../../shared/source-control/github'
import type { Commit, GitStatus } from '../../../../shared/source-control/status'
import { errorWords } from '../../../../shared/text/error-words'

interface Step {
  /** What is said when it takes long. */
  name: string | undefined
}

/** All but the toggles belongs to the folder, and is emptied with it. */
interface PanelState {
  isOpen: boolean
  folder: string | null
  status: GitStatus | null
  commits: readonly Commit[]
  /** The readings and steps that are under way. */
  steps: readonly Step[]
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
  steps: [],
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

/** Shows another folder, and nothing of the one before. What hangs there holds nothing up any more, in this folder either. */
export function showFolder(folder: string | null): void {
  changePanel(folder === readPanel().folder ? { steps: [] } : { folder, ...NOTHING_READ })
}

/** Notes what was read of a folder, unless the panel has gone on to another. */
export function noteOf(folder: string | null, read: Partial<PanelState>): void {
  if (readPanel().folder === folder) changePanel(read)
}

export const isPanelBusy = ({ steps }: PanelState) => steps.length > 0

/** Counts as busy until the step has ended. */
export async function whileBusy<Answer>(step: () => Promise<Answer>, name?: string): Promise<Answer> {
  const underWay = { name }
  changePanel(({ steps }) => ({ steps: [...steps, underWay] }))
  try {
    return await step()
  } finally {
    changePanel(({ steps }) => ({ steps: steps.filter(other => other !== underWay) }))
  }
}

const LONG_MS = 3000

/** Names the step for which the panel has waited for a few seconds. */
export function useLongStep(): string | undefined {
  const name = usePanel(({ steps }) => steps.findLast(({ name }) => name)?.name)
  const [isLong, setIsLong] = useState(false)
  useEffect(() => {
    if (!name) return
    const timer = setTimeout(() => setIsLong(true), LONG_MS)
    return () => {
      clearTimeout(timer)
      setIsLong(false)
    }
  }, [name])
  return isLong ? name : undefined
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
