/*
 * Checks how sessions become a board, by lead or by status, and how it is filtered, counted and
 * displayed. Trees are written as short strings and states follow from the first letter of an id,
 * so that each case can be read in one line. The last test covers the stored display settings and
 * the short form of a session id.
 */
import { expect, test } from 'vitest'
import {
  type BoardState,
  filterLeadBoard,
  leadBoard,
  leadIndex,
  matchesBoardFilter,
  nodeIndex,
  shortSessionId,
  statusBoard,
  subProgress,
  treeFromRows,
} from './board'
import { defaultBoardDisplay, parseBoardDisplay } from './board-display'

/**
 * The last character of a word is the depth and the rest is the id: "b1" is b at depth 1, and
 * "x11" is x1 at depth 1.
 */
const rowsOf = (text: string) =>
  text.split(' ').map(row => ({ id: row.slice(0, -1), depth: Number(row.at(-1)) }))
/**
 * Any other first letter, such as a, b or x, means idle. A "lead" is idle, too.
 */
const states: Record<string, BoardState> = { w: 'waiting', e: 'error', d: 'done', r: 'working' }
/** A session's first letter says what it does. */
const stateOf = (id: string) => states[id[0]!] ?? 'idle'

test.each([
  {
    what: 'a child with a child of its own makes its root a chief',
    rows: 'a0 b1 c2 x1',
    board: { chiefs: ['a'], lanes: ['b: c0'], direct: ['a: x'], loose: [] },
  },
  {
    what: 'leaves stand in their root’s lane, the most urgent first',
    rows: 'a0 x1 r1 w1',
    board: { chiefs: [], lanes: ['a: w0 r0 x0'], direct: [], loose: [] },
  },
  {
    what: 'a lead needs no children',
    rows: 'a0 lead1',
    unlinked: ['x', 'lead2', 'e'],
    board: { chiefs: ['a'], lanes: ['lead: ', 'lead2: '], direct: [], loose: ['e', 'x'] },
  },
  {
    what: 'who waits far below lifts the whole branch',
    rows: 'a0 r1 r11 x1 x11 w2',
    board: { chiefs: ['a'], lanes: ['x1: w0'], direct: ['a: r r1 x'], loose: [] },
  },
  {
    what: 'a row that is too deep stands right under the one before',
    rows: 'a0 b1 w3',
    board: { chiefs: ['a'], lanes: ['b: w0'], direct: [], loose: [] },
  },
])('lanes: $what', ({ rows, unlinked = [], board }) => {
  // Ids that start with "lead" count as leads even without children. In the rows without such an
  // id, only children make a lead.
  const made = leadBoard(rowsOf(rows), unlinked, stateOf, id => id.startsWith('lead'))
  expect({
    ...made,
    lanes: made.lanes.map(({ leadId, cards }) => `${leadId}: ${cards.map(it => it.id + it.depth).join(' ')}`),
    direct: made.direct.map(({ chiefId, ids }) => `${chiefId}: ${ids.join(' ')}`),
  }).toEqual(board)
})

// The filter lets only ids with a c pass. Lane b fails it but stays for its card c, while lane f
// goes along with g, and the chief a and its x go as well.
test('a filtered board keeps a lane for the cards that are left in it', () => {
  const board = leadBoard(rowsOf('a0 b1 c2 x1 f1 g2'), ['c2'], stateOf)
  const filtered = filterLeadBoard(board, id => id.startsWith('c'))
  expect(filtered).toMatchObject({ chiefs: [], lanes: [{ leadId: 'b', cards: [{ id: 'c' }] }], direct: [] })
  expect(filtered.loose).toEqual(['c2'])
  expect(leadIndex(board).get('c')).toBe('b')
  // A chief is in no lane, neither as lead nor as member, so the index has no entry for it.
  expect(leadIndex(board).has('a')).toBe(false)
})

test('columns put those who wait before those who failed', () => {
  // The first column holds two states, so its order shows the urgency: e was given first but comes
  // after w and w2, which keep their given order.
  const columns = statusBoard(['e', 'x', 'w', 'r', 'd', 'w2'], stateOf)
  expect(columns.map(({ key, ids }) => [key, ...ids].join(' '))).toEqual([
    'needs w w2 e',
    'done d',
    'working r',
    'idle x',
  ])
})

test('counts the finished sessions below a card', () => {
  const nodes = nodeIndex(treeFromRows(rowsOf('a0 r1 d2 x1')))
  // Below a are r, d and x. The done d and the idle x count as finished, the working r does not. A
  // session without children gives null and not zero of zero.
  expect(subProgress(nodes.get('a'), stateOf)).toEqual({ finished: 2, total: 3 })
  expect(subProgress(nodes.get('x'), stateOf)).toBeNull()
})

// An agent by an unknown name passes as "none", just like a missing one. The sessions are idle
// unless a row says otherwise.
test.each([
  [{ agents: ['none'] }, {}, true],
  [{ agents: ['none'] }, { agent: 'codex' }, false],
  [{ agents: ['none'] }, { agent: 'another' }, true],
  [{ states: ['waiting', 'idle'] }, {}, true],
  [{ states: ['waiting'] }, {}, false],
  [{ roles: ['none', 'lead'] }, { role: 'lead' }, true],
  [{ roles: ['lead'] }, {}, false],
] as const)('the filter %j lets %j pass: %s', (filter, session, passes) => {
  const wanted = { states: [], agents: [], roles: [], ...filter }
  expect(matchesBoardFilter({ state: 'idle', ...session }, wanted)).toBe(passes)
})

test('a stored display counts where it can be used', () => {
  // None of these yields an object: nothing stored, an empty text, a list, a JSON null and text
  // that is no JSON.
  for (const raw of [null, '', '[true]', 'null', 'no']) {
    expect(parseBoardDisplay(raw, 'lead')).toEqual(defaultBoardDisplay('lead'))
  }
  // Each entry is judged by itself: tags is taken, time is no boolean and keeps its default, and
  // the unknown key is dropped.
  const stored = JSON.stringify({ tags: true, time: 'no', other: true })
  expect(parseBoardDisplay(stored, 'status')).toEqual({ ...defaultBoardDisplay('status'), tags: true })
  expect(defaultBoardDisplay('status').leadName).toBe(true)
  expect(shortSessionId('1C-9f03')).toBe('1c9f')
})
