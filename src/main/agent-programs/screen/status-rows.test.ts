import { expect, test } from 'vitest'
import { screenAgentMode, screenBackground } from './status-rows'

const BOX = ['─'.repeat(40), '❯ ', '─'.repeat(40)]

test.each<[string, string | null, ReturnType<typeof screenBackground>]>([
  ['  ⏵⏵ bypass permissions on (shift+tab to cycle)', 'bypass', null],
  ['  ⏸ Plan mode on · 2 shells', 'plan', { shells: 2, agents: 0 }],
  ['  ⏵⏵ accept edits on · 1 shell · ← 3 background agents', 'accept edits', { shells: 1, agents: 3 }],
  ['  ? for shortcuts · 12 shellfish · 0 shells', null, null],
])('%s', (row, mode, background) => {
  expect(screenAgentMode([...BOX, row])).toBe(mode)
  expect(screenBackground([...BOX, row])).toEqual(background)
  // The same words without an input box are ordinary text.
  expect([screenAgentMode([row]), screenBackground([row])]).toEqual([null, null])
})
