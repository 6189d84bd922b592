/*
 * Plays out a first load whose answer lacks a session opened meanwhile. The order counts:
 * applyChange records the change, the loaded workspaces replace the model's, and applyAfterLoad
 * applies it again.
 */
import { expect, test } from 'vitest'
import { applyAfterLoad, applyChange } from './during-load'
import { changeModel, readModel } from './model'
import { sessionEventChange } from './pushed-changes'
import { testSession, testWorkspace } from './test-window'

test('what is opened during the first load outlives its older answer', () => {
  const session = testSession('new')
  applyChange(sessionEventChange({ type: 'opened', workspaceId: 'w', sessionId: 'new', session }))
  changeModel({ workspaces: [testWorkspace('w', ['a'])] })
  applyAfterLoad()
  expect(readModel().workspaces[0]!.sessions.map(({ id }) => id)).toEqual(['a', 'new'])
})
