/*
 * Runs the list, tree, search and board over one set of sessions and compares the results as short
 * readable lines. The sessions are chosen so that each one brings a special case into several
 * views at once, so changing one of them touches many expectations.
 */
import { expect, test } from 'vitest'
import type { PhoneSessionRow, PhoneSessionsResponse } from '../../../../shared/phone/sessions'
import { type ListLine, listLines, phoneBoardGroups, searchLines, treeLines } from './list-model'

const row = (id: string, more: Partial<PhoneSessionRow> = {}): PhoneSessionRow => ({
  id,
  name: id,
  workspaceId: 'w',
  workspaceName: 'webshop',
  agent: 'claude',
  state: 'idle',
  ...more,
})

/**
 * 'lost' names a folder that doesn't exist and must land under "No folder". 'reply' is a thread,
 * which only a search shows. 'ended' stands in the tree's unlinked ids without a session and must
 * be passed over, so two are counted there, not three.
 */
const DATA: PhoneSessionsResponse = {
  sessionFolders: [{ id: 'week', name: 'This week' }],
  sessions: [
    row('pinned', { sessionFolderId: 'week', pinned: true, state: 'done' }),
    row('asks', { sessionFolderId: 'week', state: 'waiting' }),
    row('reply', { thread: true, state: 'waiting' }),
    row('lost', { sessionFolderId: 'deleted', state: 'done' }),
    row('1c9f03aa', { name: 'Refund mails', workspaceName: 'billing', state: 'exited' }),
  ],
  tree: {
    rows: [
      { id: 'asks', depth: 0 },
      { id: 'reply', depth: 1 },
      { id: 'lost', depth: 2 },
    ],
    unlinked: ['pinned', '1c9f03aa', 'ended'],
  },
}

/** As a person reads it. */
const words = (lines: ListLine[] | null) =>
  lines?.map(line => {
    if (line.kind === 'divider') return '---'
    // Two spaces for each level make the depth visible in the expected strings.
    if (line.kind === 'row') return '  '.repeat(line.depth) + line.key
    const { title, count, waiting, fold } = line
    return `${title}: ${count}${fold?.isFolded ? `, folded, ${waiting} waiting` : ''}`
  })

/**
 * Without folders there are no headings, so even a folded 'none' hides nothing.
 */
const WITHOUT_FOLDERS = { ...DATA, sessionFolders: [] }

// In the plain tree 'lost' keeps its depth of 2, although its parent 'reply' is not drawn.
// Filtered by 'done', neither row above it is shown, so its depth becomes 0. Where just unlinked
// sessions remain, their heading is left out. An undefined result stands for null lines.
test.each([
  ['list', listLines(DATA), ['This week: 2', 'pinned', '---', 'asks', 'No folder: 2', 'lost', '1c9f03aa']],
  [
    'folded',
    listLines(DATA, new Set(['week', 'none'])),
    ['This week: 2, folded, 1 waiting', 'No folder: 2, folded, 0 waiting'],
  ],
  ['filtered list', listLines(DATA, new Set(), 'waiting'), ['This week: 1', 'asks']],
  [
    'no folders',
    listLines(WITHOUT_FOLDERS, new Set(['none'])),
    ['pinned', '---', 'asks', 'lost', '1c9f03aa'],
  ],
  ['tree', treeLines(DATA), ['asks', '    lost', 'Not in a tree: 2', 'pinned', '1c9f03aa']],
  ['filtered tree', treeLines(DATA, 'done'), ['lost', 'Not in a tree: 1', 'pinned']],
  ['only unlinked', treeLines({ ...DATA, tree: { rows: [], unlinked: ['lost'] } }), ['lost']],
  ['no tree', treeLines({ ...DATA, tree: undefined } as PhoneSessionsResponse), undefined],
  ['search in two fields', searchLines(DATA, ' BILLING mail '), ['1c9f03aa']],
  ['search in a folder', searchLines(DATA, 'week'), ['pinned', 'asks']],
  ['search a thread', searchLines(DATA, 'reply'), ['reply']],
  ['search an id', searchLines(DATA, 'orvane://session/1c9f03aa,77b0de12'), ['1c9f03aa']],
  ['search nothing', searchLines(DATA, '  '), undefined],
])('%s', (_, lines, expected) => {
  expect(words(lines)).toEqual(expected)
})

test('the board has every listed session, the most urgent first', () => {
  // 'failed' comes first in the data, yet 'asks' must stand before it, as waiting outranks an
  // error. The exited session counts as idle, the thread is left out, and an empty column stays.
  const data = { ...DATA, sessions: [row('failed', { state: 'error' }), ...DATA.sessions] }
  const groups = phoneBoardGroups(data).map(({ title, sessions }) => [title, ...sessions.map(({ id }) => id)])
  expect(groups).toEqual([
    ['Needs you', 'asks', 'failed'],
    ['Done, not seen', 'pinned', 'lost'],
    ['Working'],
    ['Idle', '1c9f03aa'],
  ])
})
