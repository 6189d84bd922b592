/*
 * Checks the request handlers without any window: a map stands in for the request registry, so a
 * test calls a handler by its name with a page's id. One test counts subscriptions against what
 * pages give back, the other looks at where a refused message ends up when its page goes during
 * the send.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { Caller } from '../../bridge/types'
import type { ConversationService } from './conversation-service'
import { registerChatRequests, registerChatWatches } from './requests'

test('a page that goes gives its watches back, each once', () => {
  const handlers = new Map<string, (caller: Caller, id: unknown) => unknown>()
  const counts = new Map<string, number>()
  const count = (by: number) => vi.fn((id: string) => void counts.set(id, (counts.get(id) ?? 0) + by))
  const watches = registerChatWatches(
    { handle: (name, handler) => handlers.set(name, handler as never), listen: () => {} },
    { subscribe: count(1), unsubscribe: count(-1) },
  )
  const ask = (name: string, pageId: number, id: unknown) => handlers.get(name)!({ pageId }, id)
  // The 7 is no text, so it must leave no count behind.
  for (const id of ['a', 'a', 'b', 7]) ask('subscribeConversation', 1, id)
  ask('subscribeConversation', 2, 'a')
  ask('unsubscribeConversation', 1, 'a')
  // Never asked for.
  ask('unsubscribeConversation', 2, 'b')
  // For "a", page 1 adds two and page 2 one, then page 1 takes one back: 2.
  expect(Object.fromEntries(counts)).toEqual({ a: 2, b: 1 })
  watches.forgetPage(1)
  watches.forgetPage(1)
  // Page 1 still held one "a" and one "b". The second call finds nothing left to give back.
  expect(Object.fromEntries(counts)).toEqual({ a: 1, b: 0 })
})

test.each([
  ['has gone', [2, 1], ['Not now']],
  ['is still there', [2], []],
])('a refused message stands in its chat when the page that sent it %s', async (_, gone, kept) => {
  const handlers = new Map<string, (caller: Caller, ...args: unknown[]) => Promise<unknown>>()
  const pages = new EventEmitter<{ gone: [pageId: number] }>()
  const drafts = { remove: vi.fn() }
  const unsent: string[] = []
  const chats = {
    send: async () => {
      // It goes from its place with the message, or else both could be there after a crash.
      expect(drafts.remove).toHaveBeenCalledWith('chat:a', 1)
      // The pages go while the send is still underway, when the handler must already be listening.
      for (const pageId of gone) pages.emit('gone', pageId)
      return { status: 'rejected', reason: 'failed', message: 'Refused' }
    },
    keepUnsent: (_id: string, text: string) => unsent.push(text),
  }
  registerChatRequests(
    { handle: (name, handler) => handlers.set(name, handler as never), listen: () => {} },
    {
      chats: chats as unknown as ConversationService,
      pages,
      drafts,
      openers: { openDocument: async () => '' },
      attachmentRoot: () => '',
      aliasesLoaded: async () => {},
      openInDock: async () => 'unavailable',
    },
  )
  await handlers.get('sendChatMessage')!({ pageId: 1 }, 'a', 'Not now', { draft: 'chat:a' })
  expect(unsent).toEqual(kept)
  // The listener must go in both cases, or one would stay behind for each message.
  expect(pages.listenerCount('gone')).toBe(0)
})
