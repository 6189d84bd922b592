/*
 * Checks the rules behind the session list as plain functions, without rendering anything:
 * folding, grouping by folder, reordering, drag positions, stepping by keys and the text that
 * describes related sessions to an agent. Most cases are small literal lists, so an expected
 * result can be worked out by hand.
 */
import { expect, test } from 'vitest'
import { groupBySessionFolder, type SessionFolder } from '../../../../shared/organisation/session-folders'
import { sessionTreeFor } from '../../../../shared/organisation/session-tree'
import { testSession, testWorkspace } from '../../model/test-window'
import { relatedForAgent } from '../../session-parts/menu/related-for-agent'
import { dragScrollStep } from '../../ui/rows/edge-scroll'
import { foldRows } from './fold-rows'
import { folderDropPlace, moveSessionFolder } from './session-folders'
import { stepInOrder } from './visible-order'

const workspace = testWorkspace('shop')
const entry = (id: string, sessionFolderId?: string) => ({
  workspace,
  session: testSession(id, sessionFolderId ? { sessionFolderId } : {}),
})

test('folds what is below a row', () => {
  // In order, b, c and d are below a, c is also below b, and e stands alone.
  const depths = { a: 0, b: 1, c: 2, d: 1, e: 0 }
  const rows = Object.entries(depths).map(([id, depth]) => ({ ...entry(id), depth }))
  const fold = (...collapsed: string[]) => foldRows(rows, new Set(collapsed), () => {})
  // Folding a skips everything down to e, so the fold on b is never reached and adds nothing.
  const folded = fold('a', 'b', 'e')
  expect(folded.map(({ session }) => session.id)).toEqual(['a', 'e'])
  expect(folded[0]!.branch).toMatchObject({ hiddenCount: 3, hiddenIds: ['b', 'c', 'd'] })
  // A session that has lost what was below it folds nothing.
  expect(folded[1]).toMatchObject({ branch: null, guide: { opensDown: false } })
  const open = fold('b')
  expect(open.map(({ session }) => session.id)).toEqual(['a', 'b', 'd', 'e'])
  // The count covers all rows below a, also while a is open and c is folded away under b.
  expect(open[0]!.branch).toMatchObject({ collapsed: false, hiddenCount: 3 })
})

test('a session whose folder is gone is in none', () => {
  const folder = { id: 'f', name: 'This week' } as SessionFolder
  const { folders, unfiled } = groupBySessionFolder(
    [entry('a', 'f'), entry('b', 'gone'), entry('c')],
    [folder],
  )
  expect(folders[0]!.rows.map(({ session }) => session.id)).toEqual(['a'])
  expect(unfiled.map(({ session }) => session.id)).toEqual(['b', 'c'])
})

// The first row takes c out, which leaves a b, and puts it at the index of b: a c b. A null order
// stands for a move that changes nothing or names an unknown folder.
test.each([
  ['c', 'b', 'before', 'a c b'],
  ['a', 'c', 'after', 'b c a'],
  ['b', 'a', 'after', null],
  ['b', 'c', 'before', null],
  ['b', 'b', 'after', null],
  ['gone', 'b', 'after', null],
] as const)('folder %s dropped on %s, %s: %s', (dragged, target, place, order) => {
  const ids = ['a', 'b', 'c']
  const moved = moveSessionFolder(ids, dragged, target, place)
  // Identity matters, not just equal content: callers compare the arrays to see whether there is
  // an order to save.
  if (order === null) expect(moved).toBe(ids)
  else expect(moved.join(' ')).toBe(order)
})

test('what is dragged lands before a row above its middle only', () => {
  const row = { top: 10, height: 20 }
  // The middle is at 10 + 20 / 2 = 20, and the middle itself counts as after.
  expect([19, 20].map(y => folderDropPlace(y, row))).toEqual(['before', 'after'])
})

// Steps grow from 0 at 48 px inside an edge to 18 at the edge, and stay at 18 beyond it. At 34 the
// pointer is 24 px in, which is half way: 9.
test.each([
  [34, -9],
  [57, -1],
  [10, -18],
  [-50, -18],
  [58, 0],
  [210, 18],
  [186, 9],
])('a drag at %i px scrolls a list from 10 to 210 by %i px', (y, step) => {
  expect(dragScrollStep(y, 10, 210)).toBe(step)
})

test('a short list does not scroll under a drag', () => {
  // At 96 px the two zones of 48 px would fill the list. One pixel more and it scrolls: 38 / 48 of
  // 18 is 14.25, rounded up to 15.
  expect(dragScrollStep(10, 0, 96)).toBe(0)
  expect(dragScrollStep(10, 0, 97)).toBe(-15)
})

test('keys step around both ends, and start at one of them', () => {
  // Gives the step forward first, then the step back.
  const steps = (id: string | null, order = ['a', 'b']) =>
    [1, -1].map(way => stepInOrder(order, id, way as 1 | -1))
  expect(steps('b')).toEqual(['a', 'a'])
  expect(steps('elsewhere')).toEqual(['a', 'b'])
  expect(steps('a', ['a'])).toEqual(['a', 'a'])
  expect(steps(null, [])).toEqual([null, null])
})

test('tells an agent what belongs to a session', () => {
  const sessions = ['lead', 'own', 'below'].map(id => testSession(id))
  const relations = [
    { from: 'lead', to: 'own', kind: 'opened', at: 1 },
    { from: 'own', to: 'below', kind: 'opened', at: 2 },
  ] as const
  const tree = sessionTreeFor(relations, 'own', [{ ...workspace, sessions }])
  const peek = {
    state: 'busy',
    awaitingInput: true,
    lastLine: '',
    lastLineIsRecap: false,
    lastOutputAt: 0,
  } as const
  const peeks = new Map([['below', { sessionId: 'below', ...peek }]])
  const lines = (...picked: string[]) =>
    relatedForAgent({ id: 'own', name: 'Own' }, tree, peeks, new Set(picked)).split('\n').slice(0, -1)
  expect(lines()).toEqual([
    'Sessions related to "Own" (id own) in Orvane',
    '',
    'Below this session (it opened them, or they were put under it):',
    '- "below" · shop · id below · waiting for you',
    '',
    'Above this session (they opened it):',
    '- "lead" · shop · id lead',
    '',
  ])
  // One section is left: title, blank line, heading, one session, blank line.
  expect(lines('lead')).toHaveLength(5)
})
