/*
 * Writes settings to a real file in a temporary folder, opens it as a store and compares what can
 * be read back.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../shared/records/settings'
import { openStore, storedSettings } from './store'

function openWith(settings: object) {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-store-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'config.json')
  writeFileSync(file, JSON.stringify({ settings }))
  // Keeps errors logged while opening the damaged file out of the test's output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  return storedSettings(openStore(file, folder))
}

test('of settings, only what is damaged is lost', () => {
  const stored = openWith({
    theme: 7,
    fontSize: 16,
    ignoredPorts: [3000, 'x', null],
    portActionLogs: ['x', { action: 'kill', target: 5, port: 3000 }],
    loopDetection: { countMode: 'often', debounceMs: 500, customPattern: 7 },
    chat: { quickReplies: 'yes', foldWork: false, ofLaterVersions: 1 },
    phone: { port: '47830', enabled: true, dockLinkHosts: { a: 1 } },
    controlApi: [],
    github: 'somebody',
  })
  // Damage is cut out as deep down as possible: 3000 stays while 'x' and null go, and a log entry
  // loses only its `target`. The unusable `countMode` becomes 'settle', whereas `customPattern`
  // just disappears. The unknown key `ofLaterVersions` survives.
  expect(stored).toEqual({
    ...DEFAULT_SETTINGS,
    fontSize: 16,
    ignoredPorts: [3000],
    portActionLogs: [{ action: 'kill', port: 3000 }],
    loopDetection: { countMode: 'settle', debounceMs: 500 },
    chat: { foldWork: false, ofLaterVersions: 1 },
    phone: { enabled: true },
  })
})
