/*
 * Checks what the rows around an agent's input box tell besides its status: below it the mode and
 * the background work, above it the agents it waits for and the reason for a retry. Claude Code's
 * rows are found by their place relative to the box, so its screens include one.
 */
import { expect, test } from 'vitest'
import { awaitedAgents, retriedRequest, screenAgentMode, screenBackground } from './status-rows'

const BOX = ['─'.repeat(40), '❯ ', '─'.repeat(40)]

// A count of tasks returns early, hence the zeros beside `tasks: 3`. `12 shellfish` fails at the
// word boundary and `0 shells` counts as nothing, so that row gives null.
test.each<[string, string | null, ReturnType<typeof screenBackground>]>([
  ['  ⏵⏵ bypass permissions on (shift+tab to cycle)', 'bypass', null],
  ['  ⏸ Plan mode on · 2 shells', 'plan', { shells: 2, agents: 0 }],
  ['  ⏵⏵ accept edits on · 1 shell · ← 3 background agents', 'accept edits', { shells: 1, agents: 3 }],
  ['  -- INSERT -- ⏸ plan mode on · 3 background tasks', 'plan', { shells: 0, agents: 0, tasks: 3 }],
  ['  ◯ general-purpose  The first look      4s', null, { shells: 0, agents: 1 }],
  ['  ? for shortcuts · 12 shellfish · 0 shells', null, null],
])('%s', (row, mode, background) => {
  expect(screenAgentMode([...BOX, row])).toBe(mode)
  expect(screenBackground([...BOX, row])).toEqual(background)
  // The same words without an input box are ordinary text.
  expect([screenAgentMode([row]), screenBackground([row])]).toEqual([null, null])
})

// Only the lowest unindented row above the box counts: the indented `◐ medium` is skipped, while
// `● One has finished` replaces the waiting row.
test.each([
  ['rests meanwhile', ['✻ Waiting for 2 background agents to finish', '          ◐ medium'], 2],
  ['went on since', ['✻ Waiting for 2 background agents to finish', '', '● One has finished'], 0],
])('agents in the background are waited for by a conversation that %s', (_case, said, count) => {
  const rows = [...said, ...BOX, '  ? for shortcuts']
  expect(awaitedAgents(rows)).toBe(count)
  expect(screenBackground(rows)).toEqual(count > 0 ? { shells: 0, agents: count } : null)
})

// Bar glyphs become spaces before matching, and `[re` is enough of the word when the rest was
// overdrawn.
test.each([
  ['   ■■⬝⬝⬝⬝⬝⬝ You go too fast. [retrying in 7s attempt #3]           esc interrupt'],
  ['   ⬝You⬝go too fast. [re', '    in 5s attempt #3]'],
])('OpenCode says why it tries again: %s', (...rows) => {
  expect(retriedRequest(['  ┃  Build · GPT-5', `  ╹${'▀'.repeat(30)}`, ...rows])).toBe(
    'You go too fast · attempt #3',
  )
})

test('a request that is tried again says why, also in a narrow terminal', () => {
  const rows = ['● Begun', '', '✻ Connection dropped · retrying in 2s', '  · attempt 5/10', '', ...BOX]
  expect(retriedRequest(rows)).toBe('Connection dropped · attempt 5/10')
  expect(
    retriedRequest(['✻ Connection dropped · retrying in 2s · attempt 5/10', '● Done', ...BOX]),
  ).toBeNull()
})
