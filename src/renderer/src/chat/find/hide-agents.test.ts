/*
 * Checks how the stored choice is read at first use, and what storage holds afterwards: the newer
 * key wins, the older list is converted and removed, and broken JSON counts as off. With nothing
 * stored, nothing is written.
 */
import { afterEach, expect, test, vi } from 'vitest'

afterEach(() => vi.unstubAllGlobals())

const KEY = 'chat-hide-agents-all'

test.each([
  [{ [KEY]: 'true', 'chat-hide-agents': '[]' }, true, { [KEY]: 'true' }],
  [{ 'chat-hide-agents': '["a"]' }, true, { [KEY]: 'true' }],
  [{ 'chat-hide-agents': '[""]' }, false, { [KEY]: 'false' }],
  [{ 'chat-hide-agents': '["a' }, false, { [KEY]: 'false' }],
  [{}, false, {}],
])('%j is read and brought up to date', async (before, isOn, after) => {
  const stored: Record<string, string> = { ...(before as Record<string, string>) }
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, text: string) => {
      stored[key] = text
    },
    removeItem: (key: string) => delete stored[key],
  })
  // The module remembers its first answer, so each case needs a fresh copy.
  vi.resetModules()
  const { hidesAgents } = await import('./hide-agents')
  expect([hidesAgents(), stored]).toEqual([isOn, after])
})
