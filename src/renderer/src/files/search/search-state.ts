import { create } from 'zustand'
import type { ContentMatch, FoundFile } from '../../../../shared/files'
import { findWorkspace } from '../../../../shared/records/lists'
import { readModel } from '../../model/model'
import { viewedWorkspaceId } from '../../model/on-screen'

export type SearchMode = 'files' | 'content'

export type Hit = FoundFile | ContentMatch

const DEBOUNCE_MS = 200

/** Outlives the search's window, which shows it again. */
interface SearchState {
  isOpen: boolean
  /** Of the workspace that is searched. */
  folder: string | null
  mode: SearchMode
  query: string
  files: readonly FoundFile[]
  matches: readonly ContentMatch[]
  /** The chosen row. */
  selected: number
  isSearching: boolean
  /** How the text was found. */
  method: string
  /** Not all folders answered in time. */
  isCutShort: boolean
  /** Why nothing could be found. */
  problem: string | null
}

export const useSearch = create<SearchState>(() => ({
  isOpen: false,
  folder: null,
  mode: 'files',
  query: '',
  files: [],
  matches: [],
  selected: 0,
  isSearching: false,
  method: '',
  isCutShort: false,
  problem: null,
}))

const { getState: readSearch, setState: changeSearch } = useSearch

/** Searches the workspace in view; without a mode, in the one that was used last. */
export function openFileSearch(mode = readSearch().mode): void {
  const model = readModel()
  const folder = findWorkspace(model.workspaces, viewedWorkspaceId(model))?.path
  if (folder) change({ isOpen: true, folder, mode })
}

export function closeFileSearch(): void {
  onFound = null
  changeSearch({ isOpen: false })
}

export const setMode = (mode: SearchMode) => change({ mode })
export const setQuery = (query: string) => change({ query })

export const hitsOf = ({ mode, files, matches }: SearchState): readonly Hit[] =>
  mode === 'files' ? files : matches

export function moveSelection(by: number): void {
  changeSearch(state => ({
    selected: Math.max(0, Math.min(state.selected + by, hitsOf(state).length - 1)),
  }))
}

/** What waits for the hits of the text that was typed last. */
let onFound: ((hit: Hit) => void) | null = null

/** Never one of a text typed before, which stays on screen while the search goes on. */
export function takeSelected(take: (hit: Hit) => void): void {
  const state = readSearch()
  const hit = hitsOf(state)[state.selected]
  if (state.isSearching) onFound = take
  else if (hit) take(hit)
}

let timer: ReturnType<typeof setTimeout> | undefined
/** Only the answer to the newest one counts. */
let requests = 0

function change(part: Partial<Pick<SearchState, 'isOpen' | 'folder' | 'mode' | 'query'>>): void {
  const before = readSearch()
  changeSearch(part)
  const { isOpen, folder, mode, query } = readSearch()
  const isSame = before.folder === folder && before.mode === mode && before.query === query
  // Opened again, it shows what was found before while it looks for what has changed since.
  if (isSame && before.isOpen === isOpen) return
  clearTimeout(timer)
  onFound = null
  requests++
  if (before.folder !== folder || query.trim() === '') {
    changeSearch({ files: [], matches: [], selected: 0, isCutShort: false, problem: null })
  }
  const isAsked = folder !== null && query.trim() !== ''
  changeSearch({ isSearching: isAsked, ...(before.mode !== mode && { selected: 0 }) })
  if (isAsked) timer = setTimeout(search, isSame ? 0 : DEBOUNCE_MS, folder, mode, query, isSame)
}

async function search(folder: string, mode: SearchMode, query: string, isSame: boolean): Promise<void> {
  const request = ++requests
  const found = await ask(folder, mode, query).catch((error: Error) => failed(error.message))
  if (request !== requests) return
  const before = readSearch()
  changeSearch({ problem: null, isCutShort: false, selected: 0, ...found, isSearching: false })
  if (isSame) selectAgain(hitsOf(before)[before.selected])
  if (onFound) takeSelected(onFound)
  onFound = null
}

function selectAgain(chosen: Hit | undefined): void {
  const isChosen = (hit: Hit) =>
    hit.path === chosen?.path && ('line' in hit && hit.line) === ('line' in chosen && chosen.line)
  changeSearch(state => ({ selected: Math.max(0, hitsOf(state).findIndex(isChosen)) }))
}

async function ask(folder: string, mode: SearchMode, query: string): Promise<Partial<SearchState>> {
  if (mode === 'files') {
    const answer = await window.api.searchFiles(folder, query)
    if (!answer.success) return failed(answer.error)
    return { files: answer.files, isCutShort: answer.isCutShort }
  }
  const answer = await window.api.searchContent(folder, query)
  if (!answer.success) return failed(answer.error)
  return { matches: answer.results, method: answer.method, isCutShort: answer.isCutShort }
}

const failed = (problem: string) => ({ files: [], matches: [], problem })
