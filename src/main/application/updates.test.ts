/*
 * Tests Updates against an event emitter that plays the updater. Killing the terminals and
 * installing are noted in the same list, so their order can be compared, and `sent` collects what
 * the windows would be told. A test either replaces what the updater answers or emits its events
 * by hand.
 */
import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { type AppUpdater, Updates } from './updates'

let sent: unknown[]
let updater: AppUpdater & { calls: string[] }
/**
 * One object for all tests, and Updates writes to it, so the flag is set back before each test.
 */
const quitting = { isQuitting: false, saveHistoryBeforeQuit: async () => {} }
const killed = vi.fn(async () => {
  updater.calls.push('kill')
})

const updatesOf = (isPackaged = true) =>
  new Updates({
    updater,
    version: '1.0.0',
    isPackaged,
    broadcast: ((_event: string, status: unknown) => sent.push(status)) as never,
    quitting,
    killAllTerminals: killed,
  })

beforeEach(() => {
  sent = []
  quitting.isQuitting = false
  killed.mockClear()
  const calls: string[] = []
  updater = Object.assign(new EventEmitter(), {
    calls,
    hasFeed: true,
    checkForUpdates: async () => ({ version: '1.1.0' }),
    downloadUpdate: async () => {},
    quitAndInstall: () => calls.push('install'),
  }) as never
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})

test('a development build never asks the updater', async () => {
  // Were the updater asked, its error would be the answer instead of `dev-mode`.
  updater.checkForUpdates = () => Promise.reject(new Error('asked'))
  expect(await updatesOf(false).check()).toEqual({ success: false, error: 'dev-mode', isDev: true })
})

test('without a feed a check says so, and is no error for the log', async () => {
  Object.assign(updater, { hasFeed: false })
  expect(await updatesOf().check()).toEqual({ success: false, error: 'No release feed is set' })
  expect(console.error).not.toHaveBeenCalled()
})

// A feed that is behind, as 0.10.0 is to the running 1.0.0, offers no update, and the answer then
// names the running version.
test.each([
  ['1.1.0', { success: true, version: '1.1.0', hasUpdate: true }],
  ['1.0.0', { success: true, version: '1.0.0', hasUpdate: false }],
  ['0.10.0', { success: true, version: '1.0.0', hasUpdate: false }],
])('a feed that names %s', async (version, answer) => {
  updater.checkForUpdates = async () => ({ version })
  expect(await updatesOf().check()).toEqual(answer)
})

test('an install without a download ends no terminal', () => {
  updatesOf().install()
  expect(sent).toEqual([{ status: 'error', message: expect.any(String) }])
  expect(quitting.isQuitting).toBe(false)
  expect(killed).not.toHaveBeenCalled()
})

test('an install tells the windows first, then ends the terminals; a failure takes the quit back', async () => {
  const updates = updatesOf()
  updater.emit('progress', 42.6)
  // Without this event `install` would refuse.
  updater.emit('downloaded', '1.1.0')
  updates.install()
  expect(sent).toEqual([
    { status: 'downloading', percent: 43 },
    { status: 'ready', version: '1.1.0' },
    { status: 'installing' },
  ])
  // `install` has run only as far as its pause for drawing: the windows are told, the terminals
  // still live.
  expect(killed).not.toHaveBeenCalled()
  await eventually(() => expect(updater.calls).toEqual(['kill', 'install']))
  expect(quitting.isQuitting).toBe(true)
  // A failure can come after the terminals are gone. The flag must fall even then, or a later quit
  // would pass without a question.
  updater.emit('error', new Error('no room'))
  expect(quitting.isQuitting).toBe(false)
})
