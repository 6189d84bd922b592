/*
 * Keeps the state of the one review that can be open, and the requests that fill it. Opening,
 * changing the base and refreshing read the summary, which settles the selected file; that file's
 * diff is read next where it is needed. Answers can arrive out of order, so a request writes its
 * answer only while it is still the latest of its kind and its workspace is still shown.
 */
import { create } from 'zustand'
import type { Workspace } from '../../../../shared/records/workspaces'
import type { DiffBase, DiffSummary, FileDiff } from '../../../../shared/source-control/review'
import { errorWords } from '../../../../shared/text/error-words'
import { type LinePlace, NO_PICKS, type Picks, toggleLine } from './picks'

interface ReviewState {
  /** Null while the review is closed. */
  workspaceId: string | null
  base: DiffBase
  summary: DiffSummary | null
  selectedPath: string | null
  fileDiff: FileDiff | null
  picks: Picks
  isLoading: boolean
  isDiffLoading: boolean
  /** What failed last. */
  error: string | null
}

const CLOSED: ReviewState = {
  workspaceId: null,
  base: 'head',
  summary: null,
  selectedPath: null,
  fileDiff: null,
  picks: NO_PICKS,
  isLoading: false,
  isDiffLoading: false,
  error: null,
}

export const useReview = create<ReviewState>(() => CLOSED)

const read = useReview.getState
const change = useReview.setState

/** Shows what changed in a workspace. */
export function openReview({ id, baseBranch }: Workspace): void {
  // `loadSummary` skips the diff of a file that was asked for last, so a reopened review with the
  // same first file would stay without one.
  asked = { path: null }
  change({ ...CLOSED, workspaceId: id, base: baseBranch ? 'base-branch' : 'head' })
  void loadSummary()
}

export const closeReview = () => change(CLOSED)

export function setBase(base: DiffBase): void {
  change({ base })
  void loadSummary()
  void loadFile()
}

export function selectFile(selectedPath: string): void {
  if (selectedPath === read().selectedPath) return
  change({ selectedPath })
  void loadFile()
}

export const toggle = (place: LinePlace, shift: boolean) =>
  change(({ picks }) => ({ picks: toggleLine(picks, place, shift) }))

export const showProblem = (error: string) => change({ error })

let summaries = 0

async function loadSummary(): Promise<void> {
  const { workspaceId, base } = read()
  if (workspaceId === null) return
  const reading = ++summaries
  // Closing doesn't raise the counter, so the workspace is compared as well; otherwise a late
  // answer would be written into the closed state.
  const isLatest = () => reading === summaries && read().workspaceId === workspaceId
  change({ isLoading: true, error: null })
  try {
    const answer = await window.api.getDiffSummary(workspaceId, base)
    if (!isLatest()) return
    if (!answer.success) throw new Error(answer.error || 'Failed to load changes')
    const { files } = answer.data
    // The selection survives as long as its path is still listed, else the first file takes over;
    // an empty list selects none.
    const selected = files.find(({ path }) => path === read().selectedPath) ?? files[0]
    change({ summary: answer.data, selectedPath: selected?.path ?? null })
    // `loadFile` drops the picks, so it is spared when path and old path are the ones asked for
    // last.
    if (!selected || selected.path !== asked.path || selected.oldPath !== asked.oldPath) await loadFile()
  } catch (error) {
    if (isLatest()) change({ summary: null, error: errorWords(error) })
  } finally {
    if (isLatest()) change({ isLoading: false })
  }
}

/** Reads anew what an agent may have gone on with. Lines that are picked stay as the person saw them. */
export async function refresh(): Promise<void> {
  const before = asked
  await loadSummary()
  // A new object in `asked` means that the diff was already read along the way.
  if (asked === before && read().picks.keys.size === 0) await readFile()
}

/** The file whose changes were asked for last. */
let asked: { path: string | null; oldPath?: string | undefined } = { path: null }

async function loadFile(): Promise<void> {
  change({ picks: NO_PICKS, fileDiff: null, isDiffLoading: read().selectedPath !== null })
  await readFile()
}

async function readFile(): Promise<void> {
  const { workspaceId, base, selectedPath, summary } = read()
  const oldPath = summary?.files.find(({ path }) => path === selectedPath)?.oldPath
  const reading = { path: selectedPath, oldPath }
  // Compared by identity, so a second read of the same path also outdates the first.
  asked = reading
  if (workspaceId === null || selectedPath === null) return
  const note = (state: Partial<ReviewState>) => {
    if (asked === reading && read().workspaceId === workspaceId) change({ ...state, isDiffLoading: false })
  }
  try {
    const answer = await window.api.getFileDiff(workspaceId, selectedPath, base, oldPath)
    note(answer.success ? { fileDiff: answer.data } : { fileDiff: null, error: answer.error })
  } catch (error) {
    note({ fileDiff: null, error: errorWords(error) })
  }
}
