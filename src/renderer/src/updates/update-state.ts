import type { UpdateStatus } from '../../../shared/updates'

export interface UpdateState {
  isShown: boolean
  version: string
  phase: 'available' | 'downloading' | 'ready' | 'installing'
  percent: number
  /** Why the last download or installation came to nothing. */
  problem: string | null
}

export const NO_UPDATE: UpdateState = {
  isShown: false,
  version: '',
  phase: 'available',
  percent: 0,
  problem: null,
}

/** What the main process tells of an update. A failure leads back to where the person can try again. */
export function afterStatus(state: UpdateState, update: UpdateStatus): UpdateState {
  switch (update.status) {
    case 'downloading':
      return { ...state, phase: 'downloading', percent: update.percent, problem: null }
    case 'ready':
      return { ...state, phase: 'ready', version: update.version, isShown: true, problem: null }
    case 'installing':
      return { ...state, phase: 'installing', problem: null }
    case 'error':
      return afterFailure(state, update.message)
    default:
      return state
  }
}

export function afterFailure(state: UpdateState, problem: string): UpdateState {
  if (state.phase === 'downloading') return { ...state, phase: 'available', isShown: true, problem }
  if (state.phase === 'installing') return { ...state, phase: 'ready', isShown: true, problem }
  // A look for updates failed, which nobody asked for.
  return state
}
