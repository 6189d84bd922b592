/*
 * Checks `relateSessions` by the sentence it ends with and by the API calls it makes. Each case
 * fakes only the calls that it expects, over the same four sessions and three relations.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { SessionRelation } from '../../../shared/organisation/relations'
import { changeModel } from '../model/model'
import { readSessionRelations } from '../model/pushed/session-relations'
import { openTestWindow, testWorkspace } from '../model/test-window'
import { relateSessions } from './relate'

vi.mock('../model/session-view/input-focus')
vi.mock('../model/pushed/session-relations')
afterEach(() => void vi.unstubAllGlobals())

const relation = (from: string, to: string, kind: SessionRelation['kind'], at: number) => ({
  from,
  to,
  kind,
  at,
})
/**
 * `work` has two parents, `lead` by opening and `other` by hand, while `third` is below `other`.
 * This is enough for a move back, a loop and a relation that exists already.
 */
const relations = [
  relation('lead', 'work', 'opened', 1),
  relation('other', 'work', 'manual', 2),
  relation('other', 'third', 'opened', 3),
]
const fail = () => {
  throw new Error('refused')
}

// Each case gives the target, the dragged session, the faked answers and the words. An empty
// object means that nothing may be called.
test.each([
  ['other', 'third', { addSessionRelation: () => false }, 'Already related: third ↔ other'],
  ['lead', 'third', { addSessionRelation: () => true }, 'third is now under lead'],
  ['lead', 'third', { addSessionRelation: fail }, 'Could not relate the sessions'],
  ['third', 'other', {}, "Can't put other under third: third is below it"],
  ['lead', 'work', { removeSessionRelation: () => true }, 'work is back under lead'],
  ['lead', 'work', { removeSessionRelation: fail }, 'Could not move the session'],
  ['lead', 'closed while it was dragged', {}, 'That session was closed meanwhile.'],
])('under %s, %s', async (target, dragged, answers, words) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.mocked(readSessionRelations).mockReturnValue(relations)
  const { calls } = openTestWindow(answers)
  changeModel({ workspaces: [testWorkspace('w', ['lead', 'work', 'other', 'third'])] })
  // A rejection is turned into its message, so both kinds of ending are compared in the same way.
  expect(await relateSessions(target, dragged).catch(error => error.message)).toBe(words)
  expect(calls.map(([name]) => name)).toEqual(Object.keys(answers))
})
