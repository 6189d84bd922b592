import { create } from 'zustand'
import { findSession } from '../../../shared/records/lists'
import { follow, readModel, useWindow, type WindowModel } from './model'
import { viewedSessionId } from './on-screen'

const HISTORY_LIMIT = 50

/** The sessions that were in view, one after the other. It lasts as long as the page. */
interface SessionHistory {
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

/** Without the sessions between them, which have ended, a step could lead to where the person is. */
export function historyBack(history: SessionHistory, exists: Exists): SessionHistory {
  const { current } = history
  const back = history.back.filter(exists)
  const place = back.findLastIndex(id => id !== current)
  if (place < 0) return history
  const forward = current === null ? history.forward : [current, ...history.forward]
  return { back: back.slice(0, place), forward, current: back[place]! }
}

export function historyForward(history: SessionHistory, exists: Exists): SessionHistory {
  const forward = history.forward.filter(exists)
  const place = forward.findIndex(id => id !== history.current)
  if (place < 0) return history
  return { back: withCurrent(history), forward: forward.slice(place + 1), current: forward[place]! }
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
  const history = useHistory()
  const exists = existsIn({ workspaces: useWindow(model => model.workspaces) })
  return {
    canGoBack: historyBack(history, exists) !== history,
    canGoForward: historyForward(history, exists) !== history,
  }
}
