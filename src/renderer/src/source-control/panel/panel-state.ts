import { useEffect, useState } from 'react'
import { create } from 'zustand'
import type {
  PullRequest,
  RepositoryView,
  SignInPrompt,
  WorkflowRun,
} from '../../../../shared/source-control/github'
import type { Commit, GitStatus, ReadPlace } from '../../../../shared/source-control/status'
import { errorWords } from '../../../../shared/text/error-words'

interface Step {
  /** What is said when it takes long. */
  name: string | undefined
}

/** Files that were pressed to be staged, or taken back. */
interface Move {
  shown(status: GitStatus): GitStatus
  /** Why git couldn't do it, or null once it has. */
  end: Promise<string | null>
  isDone: boolean
}

export type Moves = readonly Move[]

/** All but the toggles belongs to the folder, and is emptied with it. */
interface PanelState {
  isOpen: boolean
  folder: string | null
  /** As git told it last. */
  told: GitStatus | null
  /** What git has been asked since then. */
  moves: Moves
  /** Both together: a file moves as soon as it is pressed. */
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

  /** The folders with a commit under way, for which a repository's hooks may take long. */
  committing: readonly (string | null)[]

  showsHistory: boolean
  showsGitHub: boolean
  showsRuns: boolean
}

const NOTHING_READ = {
  steps: [],
  told: null,
  moves: [],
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
  committing: [],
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

function show(told: GitStatus | null, moves: Moves): void {
  changePanel({ told, moves, status: withMoves(told, moves) })
}

const withMoves = (told: GitStatus | null, moves: Moves) =>
  told && moves.reduce((status, { shown }) => shown(status), told)

/** Shows files where git is about to put them. */
export function addMove(move: Move): void {
  const { told, moves } = readPanel()
  justReplaced = null
  show(told, [...moves, move])
}

/** Shows them where they were. */
export function takeBack(move: Move): void {
  const { told, moves } = readPanel()
  show(
    told,
    moves.filter(other => other !== move),
  )
}

/** What a commit would take. Git knows a renamed file by one name, and the panel by both until then. */
export const describeStaged = ({ staged, renamed }: GitStatus) =>
  JSON.stringify([...staged, ...renamed.map(({ from }) => from)].sort())

const describeNext = (status: GitStatus | null) =>
  status && [status.branch, status.commit, describeStaged(status)].join('\n')

/** Nobody reads something new and presses in less. */
const READING_MS = 400
let justReplaced: { status: GitStatus | null; at: number } | null = null

/** What somebody has read who presses now. */
export function statusInSight(): GitStatus | null {
  const isNew = justReplaced !== null && performance.now() - justReplaced.at < READING_MS
  return isNew ? justReplaced!.status : readPanel().status
}

/** On which branch, and how far that was. */
export function placeInSight(): Required<ReadPlace> | undefined {
  const status = statusInSight()
  return status ? { branch: status.branch, commit: status.commit } : undefined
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

export const COMMITTING = 'Committing…'

const LONG_MS = 3000

/** Names the step for which the panel has waited for a few seconds. */
export function useLongStep(): string | undefined {
  const name = usePanel(
    ({ steps, committing, folder }) =>
      steps.findLast(({ name }) => name)?.name ?? (committing.includes(folder) ? COMMITTING : undefined),
  )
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
let newest = 0

/** Reads the folder anew. What failed before it may stay in sight meanwhile. */
export function loadFolder(error: string | null = null): Promise<void> {
  changePanel({ error })
  return whileBusy(async () => {
    await readFolder()
    justReplaced = null
  })
}

/** The same while the person goes on. */
export async function readFolder(): Promise<void> {
  const { folder, moves } = readPanel()
  if (folder === null) return
  const reading = ++readings
  const done = moves.filter(({ isDone }) => isDone)
  /** A newer reading may have overtaken this one. */
  const isNews = () => reading > newest && readPanel().folder === folder
  try {
    const [told, commits] = await Promise.all([window.api.getGitStatus(folder), readHistory(folder)])
    if (!isNews()) return
    newest = reading
    const { moves, status } = readPanel()
    const left = moves.filter(move => !done.includes(move))
    const isReplaced = describeNext(status) !== describeNext(withMoves(told, left))
    if (isReplaced) justReplaced = { status, at: performance.now() }
    changePanel({ commits })
    show(told, left)
  } catch (failure) {
    const words = errorWords(failure) || 'Failed to load git status'
    const { error } = readPanel()
    if (isNews() && !error?.includes(words)) {
      changePanel({ error: [error, words].filter(Boolean).join('\n') })
    }
  }
}

async function readHistory(folder: string): Promise<readonly Commit[]> {
  try {
    return await window.api.gitLog(folder)
  } catch (failure) {
    console.error('Failed to load git history:', failure)
    return readPanel().commits
  }
}
