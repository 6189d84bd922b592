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
  const { folder, mode, query } = readSearch()
  if (before.folder === folder && before.mode === mode && before.query === query) return
  clearTimeout(timer)
  onFound = null
  requests++
  if (before.folder !== folder || query.trim() === '') {
    changeSearch({ files: [], matches: [], selected: 0, problem: null })
  }
  const isAsked = folder !== null && query.trim() !== ''
  changeSearch({ isSearching: isAsked, ...(before.mode !== mode && { selected: 0 }) })
  if (isAsked) timer = setTimeout(search, DEBOUNCE_MS, folder, mode, query)
}

async function search(folder: string, mode: SearchMode, query: string): Promise<void> {
  const request = ++requests
  const found = await ask(folder, mode, query).catch((error: Error) => failed(error.message))
  if (request !== requests) return
  changeSearch({ problem: null, ...found, isSearching: false })
  if (onFound) takeSelected(onFound)
  onFound = null
}

async function ask(folder: string, mode: SearchMode, query: string): Promise<Partial<SearchState>> {
  if (mode === 'files') {
    const answer = await window.api.searchFiles(folder, query)
    return answer.success ? { files: answer.files, selected: 0 } : failed(answer.error)
  }
  const answer = await window.api.searchContent(folder, query)
  return answer.success
    ? { matches: answer.results, method: answer.method, selected: 0 }
    : failed(answer.error)
}

const failed = (problem: string) => ({ files: [], matches: [], problem })
