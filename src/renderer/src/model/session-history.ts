import { create } from 'zustand'
import { findSession } from '../../../shared/records/lists'
import { follow, readModel, useWindow, type WindowModel } from './model'
import { viewedSessionId } from './on-screen'

const HISTORY_LIMIT = 50

/** The sessions that were in view, one after the other. It lasts as long as the page. */
export interface SessionHistory {
  /** The oldest first. */
  back: readonly string[]
  /** Those left by going back, the next one first. */
  forward: readonly string[]
  current: string | null
}

export const EMPTY_HISTORY: SessionHistory = { back: [], forward: [], current: null }

type Exists = (id: string) => boolean

const withCurrent = ({ back, current }: SessionHistory) =>
  current === null ? back : [...back, current].slice(-HISTORY_LIMIT)

export function historyAfterView(history: SessionHistory, id: string | null): SessionHistory {
  if (id === null || id === history.current) return history
  return { back: withCurrent(history), forward: [], current: id }
}

export function historyBack(history: SessionHistory, exists: Exists): SessionHistory {
  const back = history.back.filter(exists)
  const target = back.pop()
  if (target === undefined) return history
  const forward = history.current === null ? history.forward : [history.current, ...history.forward]
  return { back, forward, current: target }
}

export function historyForward(history: SessionHistory, exists: Exists): SessionHistory {
  const [target, ...forward] = history.forward.filter(exists)
  return target === undefined ? history : { back: withCurrent(history), forward, current: target }
}

const useHistory = create<SessionHistory>(() => EMPTY_HISTORY)

const existsIn =
  ({ workspaces }: Pick<WindowModel, 'workspaces'>): Exists =>
  id =>
    findSession(workspaces, id) !== undefined

/** Notes what comes into view, for as long as the page lives. */
export function followHistory(): void {
  follow(viewedSessionId, id => useHistory.setState(historyAfterView(useHistory.getState(), id), true))
}

/** Steps through the sessions seen. Answers the one to show; null when there is none. */
export function goThroughHistory(direction: 'back' | 'forward'): string | null {
  const before = useHistory.getState()
  const after = (direction === 'back' ? historyBack : historyForward)(before, existsIn(readModel()))
  useHistory.setState(after, true)
  return after === before ? null : after.current
}

export function useSessionHistory(): { canGoBack: boolean; canGoForward: boolean } {
  const { back, forward } = useHistory()
  const exists = existsIn({ workspaces: useWindow(model => model.workspaces) })
  return { canGoBack: back.some(exists), canGoForward: forward.some(exists) }
}
