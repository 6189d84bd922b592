/*
 * Checks which stretches of a transcript ClaudeBranch leaves visible, and which entries
 * opensClaudeTurn takes for a turn's start. Small builders make entries linked by parent; onBranch
 * gives each ten bytes, feeds them in file order and turns the visible spans back into a string of
 * uuids. The cases can therefore be traced by hand: entry n stands at [10n, 10n + 10).
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '../../disk/json-record'
import { ClaudeBranch, opensClaudeTurn } from './branch'

const prompt = (uuid: string, parentUuid: string | null, more: object = {}) => ({
  uuid,
  parentUuid,
  type: 'user',
  message: { role: 'user', content: `Do ${uuid}` },
  ...more,
})
const answer = (uuid: string, parentUuid: string, more: object = {}) => ({
  uuid,
  parentUuid,
  type: 'assistant',
  message: { role: 'assistant', content: [{ type: 'text', text: uuid }] },
  ...more,
})
/**
 * Without a leading command-message this is no prompt, yet it matches the echo pattern in
 * branch.ts, so a step back made by it opens only a pending span.
 */
const command = (uuid: string, parentUuid: string) =>
  prompt(uuid, parentUuid, {
    message: {
      role: 'user',
      content: '<command-name>/model</command-name>\n<command-message>model</command-message>',
    },
  })

/** Follows entries that take ten bytes each and answers which of them are on the branch. */
function onBranch(entries: readonly (JsonRecord | null)[], floor = 0): string {
  const branch = new ClaudeBranch()
  entries.forEach((entry, index) => {
    // Entries below the floor are never followed, so the branch knows neither their ends nor their
    // answers.
    if (index * 10 >= floor) branch.follow(entry, index * 10, index * 10 + 10, floor)
  })
  const end = entries.length * 10
  const visible = branch.visible(floor, end)
  return entries
    .filter((_, index) => visible.some(([from, to]) => from <= index * 10 && index * 10 < to))
    .map(entry => entry?.uuid ?? '-')
    .join(' ')
}

/**
 * The answers start at 10 and 30, and whatever comes next starts at 40.
 */
const twoTurns = [prompt('u1', null), answer('a1', 'u1'), prompt('u2', 'a1'), answer('a2', 'u2')]

// In the second case u3 names a1, which ends at 20, so [20, 40) is left; it holds the answer at 30
// and is hidden. In the third, u4 adds [10, 60) around that span, which tests that overlapping
// spans merge. A prompt sent twice leaves [20, 30), which holds no answer, so both stay.
test.each([
  ['a conversation that only goes on', [...twoTurns, prompt('u3', 'a2')], 'u1 a1 u2 a2 u3'],
  ['a prompt that goes back to an earlier answer', [...twoTurns, prompt('u3', 'a1')], 'u1 a1 u3'],
  [
    'a second step back, further than the first',
    [...twoTurns, prompt('u3', 'a1'), answer('a3', 'u3'), prompt('u4', 'u1')],
    'u1 u4',
  ],
  ['a new start', [...twoTurns, prompt('u3', null)], 'u3'],
  [
    'a start that has a logical parent',
    [...twoTurns, prompt('u3', null, { logicalParentUuid: 'a2' })],
    'u1 a1 u2 a2 u3',
  ],
  ['a prompt sent twice before any answer', [...twoTurns.slice(0, 3), prompt('u3', 'a1')], 'u1 a1 u2 u3'],
  ['a result that goes back', [...twoTurns, answer('a3', 'a1')], 'u1 a1 u2 a2 a3'],
  [
    'a subagent beside it',
    [...twoTurns, prompt('s1', null, { isSidechain: true }), prompt('u3', 'a2')],
    'u1 a1 u2 a2 s1 u3',
  ],
  ['an unknown parent', [...twoTurns, prompt('u3', 'gone')], 'u1 a1 u2 a2 u3'],
  ['a step back right after a broken line', [...twoTurns, null, prompt('u3', 'a1')], 'u1 a1 u2 a2 - u3'],
  ['a command after a step back', [...twoTurns, command('c1', 'a1')], 'u1 a1 c1'],
  [
    'a prompt after such a command',
    [...twoTurns, command('c1', 'a1'), answer('x', 'c1'), prompt('u3', 'x')],
    'u1 a1 c1 x u3',
  ],
  [
    'a prompt that leaves such a command behind',
    [...twoTurns, command('c1', 'a1'), prompt('u3', 'a2')],
    'u1 a1 u2 a2 c1 u3',
  ],
])('%s', (_, entries, visible) => {
  expect(onBranch(entries)).toBe(visible)
})

test('nothing before the start of the reading is hidden', () => {
  // The end of a1 was never recorded, so there is no span to hide; with a null parent, the span
  // starts at the floor instead and [20, 40) goes.
  expect(onBranch([...twoTurns, prompt('u3', 'a1')], 20)).toBe('u2 a2 u3')
  expect(onBranch([...twoTurns, prompt('u3', null)], 20)).toBe('u3')
})

test('hidden spans count as changed once', () => {
  const branch = new ClaudeBranch()
  const follow = (entry: JsonRecord, start: number) => branch.follow(entry, start, start + 10, 0)
  for (const [index, entry] of twoTurns.entries()) follow(entry, index * 10)
  // Four entries in a row hide nothing, which equals the state a new branch starts from.
  expect(branch.changed()).toBe(false)
  follow(prompt('u3', 'a1'), 40)
  expect([branch.changed(), branch.changed()]).toEqual([true, false])
})

const png = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'iVBORw0KGgoAAAAN' } }
const said = (content: unknown, more: object = {}) => ({
  type: 'user',
  uuid: '0a1b2c3d',
  message: { content },
  ...more,
})
// The order of the checks matters here: a peer's message counts although it is marked isMeta, and
// words count even beside a result, while a picture beside a result doesn't.
test.each([
  ['words', said('Hello'), true],
  ['a picture', said([png]), true],
  ['words beside a result', said([{ type: 'tool_result' }, { type: 'text', text: 'Hello' }]), true],
  ['a result with a picture', said([{ type: 'tool_result', content: [png] }, png]), false],
  ['a note of Claude Code', said('<local-command-stdout>x</local-command-stdout>'), false],
  ['a summary', said('Hello', { isCompactSummary: true }), false],
  ['another session', said('x', { isMeta: true, origin: { kind: 'peer', body: 'Hello' } }), true],
  ['nothing', said(7), false],
])('whether %s opens a turn', (_, entry, opens) => {
  expect(opensClaudeTurn(entry)).toBe(opens)
})
