/*
 * Pins how pairs of related sessions become a tree around one session, a forest of all sessions,
 * and the guide lines drawn beside the rows. Relations are written as short text and turned into
 * pairs by relate, and results are flattened back to text with the depth behind each id. All tests
 * share one workspace whose sessions are listed from a to h, then x to z. That order matters,
 * because it decides which root comes first in the forest.
 */
import { expect, test } from 'vitest'
import type { Workspace } from '../records/workspaces'
import { handParentsInTheWay, type SessionRelation, wouldMakeLoop } from './relations'
import { sessionForestFor, sessionsBelow, treeGuidesFor } from './session-forest'
import { parentSessionsOf, type RelatedOrder, sessionTreeFor } from './session-tree'

/** "a>b" says that a opened b, "a=>b" that b was put under a by hand; each is later than the one before. */
function relate(text: string): SessionRelation[] {
  // The place in the text serves as the time, so reordering pairs changes which is newest or
  // oldest.
  return text.split(' ').map((pair, at) => {
    const [from, to] = pair.split(/=?>/) as [string, string]
    return { from, to, kind: pair.includes('=>') ? 'manual' : 'opened', at }
  })
}

const ids = [...'abcdefghxyz']
const workspace = {
  id: 'w',
  name: 'w',
  sessions: ids.map((id, place) => ({ id, name: `${id} ${ids.length - place}` })),
} as unknown as Workspace
const workspaces = [workspace]
const entries = workspace.sessions.map(session => ({ session, workspace }))

/**
 * Entries without a depth, such as those in the tree's "other" list, show the bare id.
 */
const namesOf = (list: { session: { id: string }; depth?: number }[]) =>
  list.map(({ session, depth }) => `${session.id}${depth ?? ''}`).join(' ')
function around(relations: string, id: string, order?: RelatedOrder, viewed?: string[]): string {
  const tree = sessionTreeFor(relate(relations), id, workspaces, order, viewed)
  return [tree.ancestors, tree.siblings, tree.descendants, tree.other].map(namesOf).join(' | ')
}

// Each result reads ancestors, siblings, descendants, other. With "d=>c" the hand puts c under d
// although b opened it, so the way up is d, b, a at depths 1, 2 and 3. In the chain from a to h, h
// would be at level 7 and is left out.
test.each([
  ['a hand decides the place', 'a>x b=>x', 'a', ' |  |  | x'],
  ['and ties the others', 'a>x b=>x', 'x', 'b1 |  |  | a'],
  ['the newest hand', 'b=>x c=>x', 'x', 'c1 |  |  | b'],
  ['everything around', 'a>b b>c b>d c>e e>f d=>c', 'c', 'a3 b2 d1 |  | e1 f2 | '],
  ['each once', 'a>b a>c b>c c>a', 'a', ' |  | c1 b1 | '],
  ['no more than six levels', 'a>b b>c c>d d>e e>f f>g g>h', 'a', ' |  | b1 c2 d3 e4 f5 g6 | '],
  ['siblings', 'a>b a>c a>d', 'c', 'a1 | d1 b1 |  | '],
  ['pairs of sessions that are gone', 'gone>a a>gone2', 'a', ' |  |  | '],
])('the tree around a session: %s', (_, relations, id, expected) => {
  expect(around(relations, id)).toBe(expected)
})

// With c and a viewed, c leads; d and b were not viewed and follow with the newest first.
test.each([
  ['newest', 'd1 c1 b1'],
  ['oldest', 'b1 c1 d1'],
  ['name', 'b1 c1 d1'],
  ['viewed', 'c1 d1 b1'],
] as const)('children in the order "%s"', (order, expected) => {
  expect(around('a>b a>c a>d', 'a', order, ['c', 'a'])).toBe(` |  | ${expected} | `)
})

// With two openers, a is planted before b because it is listed first, so c and d stand under a.
// When b reaches c again, c is passed over together with d below it. A circle has no session
// without a parent, so a second pass starts it at a; the same pass plants h, which lies beyond the
// six levels under a.
test.each([
  ['trees in the order of their roots, and the rest', 'b>c a>d d>e', 'a0 d1 e2 b0 c1 | fghxyz'],
  [
    'a session with two openers, under the first root that reaches it',
    'b>c a>c c>d',
    'a0 c1 d2 b0 | efghxyz',
  ],
  ['a circle, from its first session', 'a>b b>c c>a', 'a0 b1 c2 | defghxyz'],
  ['what is too deep, as a root of its own', 'a>b b>c c>d d>e e>f f>g g>h', 'a0 b1 c2 d3 e4 f5 g6 h0 | xyz'],
])('the forest has %s', (_, relations, expected) => {
  const { rows, unlinked } = sessionForestFor(relate(relations), entries)
  expect(`${namesOf(rows)} | ${unlinked.map(({ session }) => session.id).join('')}`).toBe(expected)
})

// The rows below a end at e, the next row of depth 0. An unrelated session has no row, so nothing
// is below it.
test('names the sessions under one, and those above it', () => {
  const relations = relate('a>b b>c a>d e>f f>d')
  expect(namesOf(sessionsBelow(relations, 'a', entries))).toBe('b1 c2 d1')
  expect(namesOf(sessionsBelow(relations, 'x', entries))).toBe('')
  expect(namesOf(parentSessionsOf(relations, 'd', workspaces))).toBe('f a')
})

// The hand-made pair puts x under y, which leaves a and x merely tied, so a may still go under x.
// c is below a, and a under c would close a circle.
test.each([
  ['itself', 'a', 'a', true],
  ['its grandchild', 'c', 'a', true],
  ['what it is only tied to', 'x', 'a', false],
  ['another one', 'a', 'x', false],
])('a session under %s', (_, parent, child, loops) => {
  expect(wouldMakeLoop(relate('a>b b>c a>x y=>x'), parent, child, workspaces)).toBe(loops)
})

// The question is what stops a from being the parent of b. An older hand of x does not count once
// a has a newer one, but a newer hand of x does.
test('says which pairs made by hand keep a session from its other parent', () => {
  const inTheWay = (text: string) =>
    handParentsInTheWay(relate(text), 'a', 'b', workspaces).map(it => it.from)
  expect(inTheWay('x=>b a>b')).toEqual(['x'])
  expect(inTheWay('x=>b a=>b')).toEqual([])
  expect(inTheWay('a=>b x=>b')).toEqual(['x'])
  expect(inTheWay('x=>b b>a')).toEqual([])
})

// The row of depth 2 is passed by the level 1 line, because another row of depth 1 follows. That
// later row is the last of its level before the next root, so its line stops. Roots get no line
// between them, hence false for the first row.
test('leads lines from each row to the later ones', () => {
  const guides = treeGuidesFor([0, 1, 2, 1, 0])
  expect(guides.map(({ through }) => through)).toEqual([[], [], [1], [], []])
  expect(guides.map(({ continues }) => continues)).toEqual([false, true, false, false, false])
  expect(guides.map(({ opensDown }) => opensDown)).toEqual([true, true, false, false, false])
})
