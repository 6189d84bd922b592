import { EventEmitter } from 'node:events'
import { beforeEach, expect, test, vi } from 'vitest'
import type { AppUpdater } from './updates'
import { registerUpdates } from './updates'

let sent: unknown[]
let requests: Map<string, (...args: unknown[]) => unknown>
let updater: AppUpdater & { calls: string[] }
const quitting = { isQuitting: false, saveHistoryBeforeQuit: async () => {} }
const killed = vi.fn(async () => {
  updater.calls.push('kill')
})

function register(isPackaged = true) {
  registerUpdates(
    { handle: (name: string, handler: never) => requests.set(name, handler), listen: () => {} } as never,
    {
      updater,
      version: '1.0.0',
      isPackaged,
      broadcast: ((_event: string, status: unknown) => sent.push(status)) as never,
      quitting,
      killAllTerminals: killed,
    },
  )
}
const ask = (name: string) => requests.get(name)!({ pageId: 1 })

beforeEach(() => {
  sent = []
  requests = new Map()
  quitting.isQuitting = false
  killed.mockClear()
  const calls: string[] = []
  updater = Object.assign(new EventEmitter(), {
    calls,
    checkForUpdates: async () => ({ version: '1.1.0' }),
    downloadUpdate: async () => {},
    quitAndInstall: () => calls.push('install'),
  }) as never
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})

test('a development build never asks the updater', async () => {
  updater.checkForUpdates = () => Promise.reject(new Error('asked'))
  register(false)
  expect(await ask('checkForUpdate')).toEqual({ success: false, error: 'dev-mode', isDev: true })
})

test.each([
  ['1.1.0', { success: true, version: '1.1.0', hasUpdate: true }],
  ['1.0.0', { success: true, version: '1.0.0', hasUpdate: false }],
])('a feed that names %s', async (version, answer) => {
  updater.checkForUpdates = async () => ({ version })
  register()
  expect(await ask('checkForUpdate')).toEqual(answer)
})

test('an install without a download ends no terminal', async () => {
  register()
  await ask('installUpdate')
  expect(sent).toEqual([{ status: 'error', message: expect.any(String) }])
  expect(quitting.isQuitting).toBe(false)
  expect(killed).not.toHaveBeenCalled()
})

test('an install tells the windows first, then ends the terminals; a failure takes the quit back', async () => {
  register()
  updater.emit('progress', 42.6)
  updater.emit('downloaded', '1.1.0')
  await ask('installUpdate')
  expect(sent).toEqual([
    { status: 'downloading', percent: 43 },
    { status: 'ready', version: '1.1.0' },
    { status: 'installing' },
  ])
  expect(killed).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(updater.calls).toEqual(['kill', 'install']))
  expect(quitting.isQuitting).toBe(true)
  updater.emit('error', new Error('no room'))
  expect(quitting.isQuitting).toBe(false)
})
