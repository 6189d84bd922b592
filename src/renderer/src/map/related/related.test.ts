/*
 * Checks how picks are sorted into shown and hidden ones, and what `startRelatedSession` does and
 * answers when its calls succeed or fail. The session tests replace the window's API with handlers
 * of their own, and set up a workspace `w` that holds the session `owner`.
 */
import { expect, test, vi } from 'vitest'
import { changeModel } from '../../model/model'
import { openTestWindow, testSession, testWorkspace } from '../../model/test-window'
import { PLAIN_TERMINAL } from '../../session-parts/new-session/plain-terminal'
import { sortPicks } from './picks'
import { startRelatedSession } from './start-related-session'

test('three picks in sight count; those that a filter hides wait', () => {
  // `x` is not related, so it lands in neither list, while `d` is related but out of sight and is
  // kept as hidden. In the second call all four are in sight: the first three in pick order stay,
  // and `c` is dropped.
  const related = new Set('abcdef')
  expect(sortPicks([...'xabcd'], related, new Set('abc'))).toEqual({ shown: ['a', 'b', 'c'], hidden: ['d'] })
  expect(sortPicks([...'dabc'], related, related)).toEqual({ shown: ['d', 'a', 'b'], hidden: [] })
})

const start = () => startRelatedSession('owner', 'w', PLAIN_TERMINAL, 'Notes')

test('a new session is put under the one in the middle', async () => {
  const { calls } = openTestWindow({
    addSession: () => ({ success: true, data: testSession('new') }),
    addSessionRelation: () => true,
  })
  changeModel({ workspaces: [testWorkspace('w', ['owner'])] })
  expect(await start()).toBe(true)
  // The session above comes first in the call, the new one second.
  expect(calls.at(-1)).toEqual(['addSessionRelation', 'owner', 'new'])
})

test('a session that could not be listed exists all the same: nobody is asked to try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // No handler for `addSessionRelation` is given here, and the answer must still be true.
  openTestWindow({ addSession: () => ({ success: true, data: testSession('new') }) })
  changeModel({ workspaces: [testWorkspace('w', ['owner'])] })
  expect(await start()).toBe(true)
  openTestWindow({ addSession: () => ({ success: false }) })
  expect(await start()).toBe(false)
})
