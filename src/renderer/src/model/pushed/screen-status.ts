/*
 * Keeps the screen state of each session that is not idle and derives from it what the sidebar and
 * other pages show. Messages go through apply, which builds new maps; readers go through shownRow,
 * which hides rows according to the enabled flag and the options. The hooks select values that
 * compare equal while nothing visible changed, so components are drawn again only when needed.
 */
import { useMemo, useRef } from 'react'
import { createStore } from 'zustand/vanilla'
import type {
  CountedState,
  ScreenState,
  ScreenStatusRow,
  SessionScreenStatus,
  SessionScreenStatusMessage,
} from '../../../../shared/session-screen-status'
import { pushedStore } from './pushed-store'

interface ScreenStatusOptions {
  markUnseenDone: boolean
  statusSummary: boolean
  summarizeBranches: boolean
}

/** Every session that is not idle, for pages that show their dots even while the sidebar's are off. */
interface AllScreenStatuses {
  running: boolean
  statuses: ReadonlyMap<string, SessionScreenStatus>
}

interface ScreenStatuses {
  enabled: boolean
  rows: ReadonlyMap<string, ScreenStatusRow>
  all: AllScreenStatuses
  options: ScreenStatusOptions
}

// Shared, so that a reader whose session is idle is not drawn again.
const DISABLED: ScreenStatusRow = { enabled: false, status: null }
const IDLE: ScreenStatusRow = { enabled: true, status: null }

const store = createStore<ScreenStatuses>(() => ({
  enabled: false,
  rows: new Map(),
  all: { running: false, statuses: new Map() },
  options: { markUnseenDone: true, statusSummary: true, summarizeBranches: true },
}))

export function apply({ enabled, running, reset, changes }: SessionScreenStatusMessage): void {
  // A copy, so the map that readers may hold is never altered. Rows the message does not name keep
  // their objects, and thereby their identity.
  const rows = new Map(reset ? [] : store.getState().rows)
  for (const status of changes) {
    if (status.state === 'idle') rows.delete(status.sessionId)
    else rows.set(status.sessionId, { enabled: true, status })
  }
  // Rows are only ever stored with a status, so it can't be null here.
  const statuses = new Map([...rows].map(([sessionId, row]) => [sessionId, row.status!]))
  // The options are not named, and the merge keeps them. With enabled false and running true, the
  // sidebar shows nothing while `all` still counts as running.
  store.setState({ enabled, rows, all: { running: running ?? enabled, statuses } })
}

const { subscribe, useValue } = pushedStore(store, () => {
  const release = window.api.onSessionScreenStatus(apply)
  window.api
    .getSessionScreenStatuses()
    .then(apply)
    .catch(error => console.warn('[sidebar] session statuses are not there:', error))
  return release
})

export { subscribe }

export function setScreenStatusOptions(next: ScreenStatusOptions): void {
  const { options } = store.getState()
  // Compared field by field, because a new object with equal values would draw the readers of the
  // options again.
  const isSame =
    next.markUnseenDone === options.markUnseenDone &&
    next.statusSummary === options.statusSummary &&
    next.summarizeBranches === options.summarizeBranches
  if (!isSame) store.setState({ options: { ...next } })
}

export function shownRow(sessionId: string): ScreenStatusRow {
  const { enabled, rows, options } = store.getState()
  if (!enabled) return DISABLED
  const row = rows.get(sessionId)
  // A done row is hidden here rather than deleted, so turning the option on brings it back without
  // a new message.
  if (!row || (row.status?.state === 'done' && !options.markUnseenDone)) return IDLE
  return row
}

export function shownState(sessionId: string): ScreenState {
  return shownRow(sessionId).status?.state ?? 'idle'
}

export function countScreenStates(
  sessionIds: readonly string[],
  readState: (sessionId: string) => ScreenState,
): Record<CountedState, number> {
  const counts = { waiting: 0, error: 0, done: 0, working: 0 }
  for (const id of sessionIds) {
    const state = readState(id)
    // Idle has no counter. Waiting, waiting and idle give waiting 2 and the rest 0.
    if (state !== 'idle') counts[state]++
  }
  return counts
}

export function useSessionScreenStatus(sessionId: string): ScreenStatusRow {
  // The selector reads the store itself. That works because shownRow answers a stored or shared
  // row and never builds one.
  return useValue(() => shownRow(sessionId))
}

export function useScreenStatusOptions(): ScreenStatusOptions {
  return useValue(state => state.options)
}

/** How many of the sessions are in each state; drawn again only when a count changes. */
export function useScreenStatusCounts(
  sessionIds: readonly string[],
): Record<CountedState, number> & { enabled: boolean } {
  const enabled = useValue(state => state.enabled)
  // Fresh count objects would always differ, while equal counts give equal text. The memo then
  // parses it only when it changes.
  const text = useValue(() => JSON.stringify(countScreenStates(sessionIds, shownState)))
  return useMemo(() => ({ enabled, ...JSON.parse(text) }), [enabled, text])
}

/** Those of the sessions that are in a state; null without one. */
export function useSessionIdsInState(
  state: ScreenState | null,
  sessionIds: readonly string[],
): ReadonlySet<string> | null {
  // Text again, to compare by value: 'a,b' becomes a set of two. No match gives an empty set, as
  // the filter drops the blank piece that split leaves. An id must not contain a comma.
  const text = useValue(() => state && sessionIds.filter(id => shownState(id) === state).join())
  return useMemo(() => (text === null ? null : new Set(text.split(',').filter(Boolean))), [text])
}

/** A page that isn't in front is not live: it keeps what it showed last. */
export function useAllSessionScreenStatuses(live = true): AllScreenStatuses {
  const last = useRef(store.getState().all)
  // While not live the selector answers the value drawn last, so changes in the store don't draw
  // the page. Once live it takes the current one.
  const all = useValue(state => (live ? state.all : last.current))
  last.current = all
  return all
}
