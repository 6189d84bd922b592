/*
 * Checks the pure stepping functions on small workspaces, then the new tab chord with a faked
 * clock, so that its waiting time passes at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { testWorkspace } from '../../model/test-window'
import { CHORD_TIMEOUT_MS, NewTabChord } from './new-tab-chord'
import { stepSession, stepWorkspace } from './steps'

test('steps through the sessions of a workspace, and through workspaces that have some', () => {
  const [a, empty, b] = [testWorkspace('a', ['a1', 'a2']), testWorkspace('empty'), testWorkspace('b', ['b1'])]
  expect(stepSession(a, 'a2', 1)?.session.id).toBe('a1')
  expect(stepSession(a, 'a1', -1)?.session.id).toBe('a2')
  // An id that isn't in the list leads to the first item, whatever the direction.
  expect(stepSession(a, 'elsewhere', -1)?.session.id).toBe('a1')
  expect(stepSession(empty, null, 1)).toBeNull()

  const workspaces = [a, empty, b]
  expect(stepWorkspace(workspaces, 'a', 1)?.session.id).toBe('b1')
  expect(stepWorkspace(workspaces, 'a', -1)?.session.id).toBe('b1')
  // The empty workspace is filtered out before the search, so it counts as not found.
  expect(stepWorkspace(workspaces, 'empty', -1)?.session.id).toBe('a1')
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  ['a digit picks a template', ['Control', '2'], [false, true], 2],
  ['any other key opens a plain terminal and goes on', ['w'], [false], 0],
  ['so does waiting', [], [], 0],
])('new tab: %s', async (_, keys, taken, digit) => {
  const open = vi.fn()
  const chord = new NewTabChord(open)
  chord.start('w')
  expect(keys.map(key => chord.press(key))).toEqual(taken)
  // Running the full time also shows that a key cancelled the timer, as a second opening would
  // appear below.
  await vi.advanceTimersByTimeAsync(CHORD_TIMEOUT_MS)
  expect(open.mock.calls).toEqual([['w', digit]])
  // Once the chord has ended, a digit is an ordinary key again.
  expect(chord.press('1')).toBe(false)
})
