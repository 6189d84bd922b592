/*
 * Pins down which conversations can be connected with each program in front, in what order the
 * first pick is chosen, and how sizes are rounded. The cases share four items: one of Claude and
 * three of Codex, of which one was started here and one is linked to another session.
 */
import { expect, test } from 'vitest'
import type { AgentConversationItem, AgentConversationList } from '../../../../shared/agent-conversations'
import { firstChoice, isBlocked, sizeLabel } from './conversation-choice'

const item = (key: string, more: Partial<AgentConversationItem> = {}) => {
  // Takes apart the same form that itemKey builds, so "codex:2" here is also the key to expect
  // from firstChoice.
  const [agent, id] = key.split(':')
  return { agent, id, startedHere: false, linkedTo: null, ...more } as AgentConversationItem
}
const items = [
  item('claude:1'),
  item('codex:2'),
  item('codex:3', { startedHere: true }),
  item('codex:4', { linkedTo: { sessionId: 's', name: 'other' } }),
]
type Front = AgentConversationList['front']['kind']
const list = (kind: Front, runningId: string | null = null) =>
  ({ items, front: { kind, runningId, startedAt: null }, current: null }) as unknown as AgentConversationList

// Item 4 is in no row because it is linked elsewhere. Codex in front rules out 1, which is another
// agent's, and once it runs 2 it rules out 3 as well.
test.each<[Front, string | null, string]>([
  ['shell', null, '1 2 3'],
  ['none', null, '1 2 3'],
  ['claude', null, ''],
  ['unknown', null, ''],
  ['codex', null, '2 3'],
  ['codex', '2', '2'],
])('with %s (%s) in front, only these can be connected: %s', (kind, runningId, free) => {
  const listed = list(kind, runningId)
  const ids = items.filter(item => !isBlocked(item, listed)).map(({ id }) => id)
  expect(ids.join(' ')).toBe(free)
})

test('starts with what was picked, what runs, what is linked, what began here', () => {
  expect(firstChoice(list('shell'), 'codex:2')).toBe('codex:2')
  // The pick, 3, is blocked while Codex runs 2, so the running one takes its place.
  expect(firstChoice(list('codex', '2'), 'codex:3')).toBe('codex:2')
  expect(firstChoice({ ...list('shell'), current: { agent: 'claude', id: '1' } }, '')).toBe('claude:1')
  // The pick is linked, and nothing runs or is current, so the item started here goes before the
  // first free one, claude:1.
  expect(firstChoice(list('shell'), 'codex:4')).toBe('codex:3')
  expect(firstChoice(list('claude'), 'claude:1')).toBe('')
})

test('no conversation is smaller than a kilobyte', () => {
  // 0 is raised to 1, and 1536 / 1024 = 1.5 rounds up to 2.
  expect([0, 1536].map(sizeLabel)).toEqual(['1 KB', '2 KB'])
})
