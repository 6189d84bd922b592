import { expect, test, vi } from 'vitest'
import type { Caller } from '../../bridge/types'
import { registerChatWatches } from './requests'

test('a page that goes gives its watches back, each once', () => {
  const handlers = new Map<string, (caller: Caller, id: unknown) => unknown>()
  const counts = new Map<string, number>()
  const count = (by: number) => vi.fn((id: string) => void counts.set(id, (counts.get(id) ?? 0) + by))
  const watches = registerChatWatches(
    { handle: (name, handler) => handlers.set(name, handler as never), listen: () => {} },
    { subscribe: count(1), unsubscribe: count(-1) },
  )
  const ask = (name: string, pageId: number, id: unknown) => handlers.get(name)!({ pageId }, id)
  for (const id of ['a', 'a', 'b', 7]) ask('subscribeConversation', 1, id)
  ask('subscribeConversation', 2, 'a')
  ask('unsubscribeConversation', 1, 'a')
  // Never asked for.
  ask('unsubscribeConversation', 2, 'b')
  expect(Object.fromEntries(counts)).toEqual({ a: 2, b: 1 })
  watches.forgetPage(1)
  watches.forgetPage(1)
  expect(Object.fromEntries(counts)).toEqual({ a: 1, b: 0 })
})
