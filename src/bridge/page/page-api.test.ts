/*
 * Drives the built page API through a hand-made platform, with no real window or main process.
 * Calls on `api` leave their messages in `sent`, and passing a message to `hear` plays the reply
 * or event coming back. Both are shared by the tests and set anew before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { PageApi } from '../types'
import { buildPageApi } from './page-api'

/** The page's end of the channel, with the main process played by the test. */
let sent: unknown[][]
/**
 * Each `loadPage` replaces this, so it reaches only the page built last.
 */
let hear: (message: unknown[]) => unknown
let api: PageApi

const loadPage = () =>
  buildPageApi({
    send: message => sent.push(message),
    onMessage: listener => {
      hear = listener
    },
    filePath: async () => '',
    facts: { termDebugEnabled: true },
  })

beforeEach(() => {
  sent = []
  api = loadPage()
})

test('arguments that are left out have their defaults, and an answer reaches its request', async () => {
  const removed = api.removeWorkspace('w')
  const preview = api.getTerminalPreview('t')
  // Numbering starts at a random value, so the ids are read from what was sent.
  const numbers = sent.map(message => message[1])
  expect(sent).toEqual([
    ['request', numbers[0], 'removeWorkspace', 'w', true],
    ['request', numbers[1], 'getTerminalPreview', 't', 5],
  ])
  // Replies come in the reverse order of the requests, so only the number can match them.
  hear(['failure', numbers[1], 'no such terminal'])
  hear(['answer', numbers[0], true])
  expect(await removed).toBe(true)
  await expect(preview).rejects.toThrow('no such terminal')
  expect(api.termDebugEnabled).toBe(true)
})

test('an answer to the page that was there before settles no request of this one', async () => {
  void api.selectDirectory()
  const reloaded = loadPage()
  const settings = reloaded.getSettings()
  // `sent` was not emptied by the second load, so the first number is the old page's.
  const [before, now] = sent.map(message => message[1])
  hear(['answer', before, '/a/folder'])
  hear(['answer', now, { theme: 'dark' }])
  expect(await settings).toEqual({ theme: 'dark' })
})

test('every listener hears an event until it ends, whatever another one does', async () => {
  const first = vi.fn()
  const second = vi.fn()
  const endFirst = api.onTerminalData('t', first)
  api.onTerminalData('t', () => {
    throw new Error('broken')
  })
  api.onTerminalData('t', second)
  // The same function under another key: an event for 't' must not reach it here.
  api.onTerminalData('other', first)
  const event = ['event', 'terminalData', 't', 'text']
  // All listeners are called before the joined promise rejects, so `second` has its call by now
  // although the one before it threw.
  await expect(hear(event)).rejects.toThrow('broken')
  endFirst()
  // Ending twice must change nothing for the listeners that remain.
  endFirst()
  await expect(hear(event)).rejects.toThrow('broken')
  // The key 't' only picks the listeners and is cut off, leaving 'text' as the payload.
  expect(first.mock.calls).toEqual([['text']])
  expect(second.mock.calls).toEqual([['text'], ['text']])
})
