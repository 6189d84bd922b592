/*
 * Checks how messages about screen states become the rows, states and counts that readers see.
 * Most tests feed apply directly and read through shownRow and shownState, without a window. The
 * last one stubs the window's api and goes through subscribe, to check when the pushes are bound
 * and released.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../../../test/eventually'
import type { SessionScreenStatusMessage } from '../../../../shared/session-screen-status'
import {
  apply,
  countScreenStates,
  setScreenStatusOptions,
  shownRow,
  shownState,
  subscribe,
} from './screen-status'

const ALL_ON = { markUnseenDone: true, statusSummary: true, summarizeBranches: true }
const message = (more: Partial<SessionScreenStatusMessage>): SessionScreenStatusMessage => ({
  enabled: true,
  reset: false,
  changes: [],
  ...more,
})

// The store belongs to the module and outlives a test. A reset empties the rows but leaves the
// options, so those are set as well.
beforeEach(() => {
  apply(message({ reset: true }))
  setScreenStatusOptions(ALL_ON)
})
afterEach(() => void vi.unstubAllGlobals())

test('keeps a row for each session that is not idle, and the same row until it changes', () => {
  apply(
    message({
      changes: [
        { sessionId: 'a', state: 'waiting', question: 'Run it?' },
        { sessionId: 'b', state: 'done' },
      ],
    }),
  )
  const row = shownRow('a')
  expect(row).toEqual({ enabled: true, status: { sessionId: 'a', state: 'waiting', question: 'Run it?' } })

  apply(
    message({
      changes: [
        { sessionId: 'b', state: 'idle' },
        { sessionId: 'unknown', state: 'idle' },
      ],
    }),
  )
  // The second message does not name 'a', so its row must be the very same object, not just an
  // equal one.
  expect(shownRow('a')).toBe(row)
  expect(shownState('b')).toBe('idle')

  apply(message({ reset: true }))
  expect(shownState('a')).toBe('idle')
})

test('shows nothing while the dots are off, and everything again once they are on', () => {
  apply(message({ changes: [{ sessionId: 'a', state: 'error' }] }))
  // No reset here, so the row of 'a' is kept while it is hidden, and the next message can show it
  // again without naming it.
  apply(message({ enabled: false, running: true }))
  expect(shownRow('a')).toEqual({ enabled: false, status: null })
  apply(message({}))
  expect(shownState('a')).toBe('error')
})

test('a finished session counts only while the person wants to see those', () => {
  apply(
    message({
      changes: [
        { sessionId: 'a', state: 'done' },
        { sessionId: 'b', state: 'working' },
      ],
    }),
  )
  // 'c' was never reported, so it reads as idle and is counted nowhere.
  const count = () => countScreenStates(['a', 'b', 'c'], shownState)
  expect(count()).toEqual({ waiting: 0, error: 0, done: 1, working: 1 })
  // No message follows: the option works at reading, so the count of done falls from 1 to 0 at
  // once.
  setScreenStatusOptions({ ...ALL_ON, markUnseenDone: false })
  expect(count()).toEqual({ waiting: 0, error: 0, done: 0, working: 1 })
})

test('follows the main process while anybody reads', async () => {
  const release = vi.fn()
  const api = {
    onSessionScreenStatus: vi.fn(() => release),
    getSessionScreenStatuses: vi.fn(async () =>
      message({ reset: true, changes: [{ sessionId: 'a', state: 'working' }] }),
    ),
  }
  vi.stubGlobal('window', { api })
  // Two readers share one binding, and only the second to leave releases it.
  const leave = [subscribe(() => {}), subscribe(() => {})]
  await eventually(() => expect(shownState('a')).toBe('working'))
  expect(api.onSessionScreenStatus).toHaveBeenCalledOnce()

  leave[0]!()
  expect(release).not.toHaveBeenCalled()
  leave[1]!()
  expect(release).toHaveBeenCalledOnce()
  // A new first reader binds again and asks a second time, even though it leaves at once.
  subscribe(() => {})()
  expect(api.getSessionScreenStatuses).toHaveBeenCalledTimes(2)
})
