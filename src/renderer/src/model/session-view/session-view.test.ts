/*
 * Checks how a session comes to be shown as a chat or a terminal, and what counts as an agent's
 * session. The chosen views, the ids already opened and the pending marks live in module state
 * that outlasts a test, so the tests use ids that don't disturb each other.
 */
import { expect, test, vi } from 'vitest'
import { testSession } from '../test-window'
import { isAgentSession, setAgentPending } from './agent-sessions'
import { applyOpenInChat, getSessionViewMode, readViewModes, setSessionViewMode } from './view-modes'

test.each([
  ['{"a":"chat","b":"terminal","c":1}', { a: 'chat' }],
  ['["chat"]', {}],
  ['null', {}],
  ['{"a":', {}],
  [null, {}],
])('reads the stored views %s', (text, chats) => {
  expect(readViewModes(text)).toEqual(chats)
})

test('a session that asks for it opens as a chat once', () => {
  const session = testSession('new', { openInChat: true })
  expect(applyOpenInChat([testSession('other'), session])).toEqual(['new'])
  expect(getSessionViewMode('new')).toBe('chat')
  setSessionViewMode('new', 'terminal')
  // The id is remembered from the first call, so the person's later choice of the terminal stands.
  expect(applyOpenInChat([session])).toEqual([])
  expect(getSessionViewMode('new')).toBe('terminal')
  // Every plain object inherits `toString`, so only a lookup of own keys answers terminal here.
  expect(getSessionViewMode('toString')).toBe('terminal')
})

test('two windows keep what either chose, and each shows its own', () => {
  let stored = '{}'
  vi.stubGlobal('localStorage', {
    getItem: () => stored,
    setItem: (_: string, text: string) => {
      stored = text
    },
  })
  setSessionViewMode('here', 'chat')
  // Plays the other window writing "there" after this one has loaded its views.
  stored = '{"here":"chat","there":"chat"}'
  setSessionViewMode('also', 'chat')
  setSessionViewMode('here', 'terminal')
  vi.unstubAllGlobals()
  expect(JSON.parse(stored)).toEqual({ there: 'chat', also: 'chat' })
  expect(['here', 'also', 'there'].map(getSessionViewMode)).toEqual(['terminal', 'chat', 'terminal'])
})

test('a session counts as an agent’s from its start, or by its conversation', () => {
  expect(isAgentSession(null)).toBe(false)
  expect(isAgentSession(testSession('a', { cliToolName: 'agy' }))).toBe(true)
  expect(isAgentSession(testSession('a', { remote: { host: 'h' } }))).toBe(false)
  setAgentPending('a', 'codex')
  expect(isAgentSession(testSession('a'))).toBe(true)
  // The mark is shared state and must be taken back before the same id can count as a plain
  // session.
  setAgentPending('a', null)
  expect(isAgentSession(testSession('a'))).toBe(false)
})
