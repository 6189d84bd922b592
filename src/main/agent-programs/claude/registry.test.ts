/*
 * Checks what is read from the file that a running Claude Code keeps about itself. `writes` puts
 * such a file into a new config folder and points `CLAUDE_CONFIG_DIR` at it, which the registry
 * looks up on each call, so it must run before the calls under test.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { claudeConversationOf, claudeStateOf } from './registry'

const PID = 42
const STARTED = 1_800_000_000_000

afterEach(() => vi.unstubAllEnvs())

function writes(text: string): void {
  const folder = mkdtempSync(join(homedir(), 'claude-'))
  vi.stubEnv('CLAUDE_CONFIG_DIR', folder)
  mkdirSync(join(folder, 'sessions'))
  writeFileSync(join(folder, 'sessions', `${PID}.json`), text)
}

const record = (more: object) =>
  JSON.stringify({ pid: PID, sessionId: 'c', startedAt: STARTED, statusUpdatedAt: STARTED + 5, ...more })

// The last two words have no entry in the registry's table and fall back to idle.
test.each([
  ['busy', 'working'],
  ['waiting', 'waiting'],
  ['idle', 'idle'],
  ['shell', 'idle'],
  ['a word of next year', 'idle'],
])('%j is said by one that is %s', (status, state) => {
  writes(record({ status }))
  expect(claudeStateOf({ pid: PID, startedAt: STARTED })).toEqual({ state, since: STARTED + 5 })
})

// The cut takes the closing brace, so the text is no longer JSON while the file exists: undefined,
// not null. A start 60 seconds after the noted one exceeds the 2 seconds allowed.
test.each([
  ['an older version', record({}), 0, null],
  ['a file that is half written', record({ status: 'busy' }).slice(0, -9), 0, undefined],
  ['one that was killed and had the same number', record({ status: 'busy' }), 60_000, null],
])('nothing is told by %s', (_case, text, later, state) => {
  writes(text)
  expect(claudeStateOf({ pid: PID, startedAt: STARTED + later })).toBe(state)
  expect(claudeStateOf({ pid: PID + 1, startedAt: STARTED })).toBeNull()
})

test('its conversation is not that of one that was killed and had the same number', () => {
  // With a status, the id counts even though no conversation file exists here.
  writes(record({ status: 'idle' }))
  expect(claudeConversationOf({ pid: PID, startedAt: STARTED - 1000 })).toBe('c')
  expect(claudeConversationOf({ pid: PID, startedAt: STARTED + 60_000 })).toBeNull()
})
