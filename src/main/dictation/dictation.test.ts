import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import type { DictationEvent } from '../../shared/dictation'
import { DictationLog, dictationLogDay } from './dictation-log'
import { DictationService } from './dictation-service'
import { dictationHelperPath } from './helper-path'
import { addDictationResult, dictationTranscriptText, emptyDictationTranscript } from './transcript'

const HELPER = fileURLToPath(new URL('../../../test/dictation-helper.mjs', import.meta.url))

let folder: string
let settings: { enabled: boolean; audio: boolean }
let log: DictationLog
let service: DictationService
let events: { owner: number; event: DictationEvent }[]
let helper: string | null

beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'orvane-dictation-')), 'log')
  settings = { enabled: true, audio: true }
  log = new DictationLog({ folder, homeFolder: '/Users/dev', settings: () => settings })
  events = []
  helper = HELPER
  service = new DictationService({
    isMac: true,
    findHelper: () => helper,
    recorder: log,
    send: (owner, event) => events.push({ owner, event }),
  })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

afterEach(async () => {
  await service.end()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
  vi.useRealTimers()
  rmSync(join(folder, '..'), { recursive: true })
})

/** What the page heard, in short. */
const heard = () =>
  events.map(({ event }) => ('text' in event ? `${event.type}: ${event.text}` : event.type)).join(', ')
const until = (type: DictationEvent['type']) =>
  eventually(() => expect(events.map(({ event }) => event.type)).toContain(type))
const lines = () => {
  const file = join(folder, `${dictationLogDay(new Date())}.jsonl`)
  return existsSync(file)
    ? readFileSync(file, 'utf8')
        .trim()
        .split('\n')
        .map(line => JSON.parse(line))
    : []
}

test('words arrive as they are said, and the log keeps what was sent beside them', async () => {
  vi.stubEnv('ORVANE_TEST_SPEECH', 'set a|set a timer|thanks')
  expect(await service.start(1, { agent: 'codex' })).toEqual({ status: 'started', id: 1 })
  await eventually(() => expect(heard()).toContain('set a timer thanks'))
  expect(await service.start(2, {})).toMatchObject({ status: 'rejected', code: 'busy' })
  // Another page has no say in it.
  service.stop(2, 1)
  service.cancel(2, undefined, 'cancelled')
  service.stop(1, 1)
  await until('ended')
  expect(heard()).toBe(
    'listening, partial: set a, partial: set a timer, partial: set a timer thanks, final: set a timer thanks, ended',
  )
  expect(events.every(({ owner }) => owner === 1)).toBe(true)

  expect(lines()).toEqual([])
  service.report(1, 1, { type: 'sent', text: 'Set a timer in /Users/dev/notes\ntoken=sk-ant-REDACTED' })
  const [line] = lines()
  expect(Object.keys(line)).toEqual([
    'v',
    'id',
    'startedAt',
    'durationMs',
    'locale',
    'agent',
    'partialCount',
    'finalText',
    'sentText',
    'outcome',
    'audioFile',
  ])
  expect(line).toMatchObject({
    agent: 'codex',
    locale: 'en-GB',
    partialCount: 3,
    finalText: 'set a timer thanks',
    outcome: 'sent',
    audioFile: `audio/${line.id}.wav`,
  })
  expect(line.sentText).not.toMatch(/sk-ant|Users/)
  for (const path of readdirSync(folder, { recursive: true }) as string[]) {
    expect(statSync(join(folder, path)).mode & 0o077, path).toBe(0)
  }
})

test.each([
  ['hello|<crash>', 'helper_failed', 'Dictation stopped unexpectedly (SIGKILL).'],
  ['hello|<abort>', 'permission_setup', expect.stringMatching(/^macOS stopped dictation/)],
  ['hello|<error>|more|<final>', 'mic_denied', 'Allow the microphone.'],
])('a helper that fails tells why, once: %s', async (speech, code, message) => {
  vi.stubEnv('ORVANE_TEST_SPEECH', speech)
  await service.start(1, {})
  await until('ended')
  expect(heard()).toBe('listening, partial: hello, error, ended')
  expect(events.at(-2)!.event).toMatchObject({ code, message })
  expect(lines()).toMatchObject([{ outcome: 'failed', error: code, finalText: 'hello' }])
})

test('a helper that can’t be started ends the run', async () => {
  helper = '/no/such/helper'
  await service.start(1, {})
  await until('ended')
  expect(heard()).toBe('error, ended')
  helper = HELPER
  expect(await service.start(1, {})).toMatchObject({ status: 'started' })
})

test('after Escape nothing more is heard, and the next run waits for a helper that won’t end', async () => {
  vi.stubEnv('ORVANE_TEST_SPEECH', '<deaf>|hello')
  await service.start(1, {})
  await eventually(() => expect(heard()).toContain('hello'))
  service.cancel(1, 1, 'cancelled')
  const count = events.length
  const next = service.start(2, {})
  // One waits already.
  expect(await service.start(3, {})).toMatchObject({ code: 'busy' })
  expect(await next).toEqual({ status: 'started', id: 2 })
  expect(events.slice(0, count).every(({ owner }) => owner === 1)).toBe(true)
  await eventually(() => expect(events.at(-1)).toMatchObject({ owner: 2 }))
  expect(events.slice(count).every(({ owner }) => owner === 2)).toBe(true)
  expect(lines()).toMatchObject([{ outcome: 'cancelled' }])

  // Its page reloads while another start waits.
  service.ownerGone(2)
  const abandoned = service.start(4, {})
  service.ownerGone(4)
  expect(await abandoned).toMatchObject({ status: 'rejected' })
  expect(lines()).toMatchObject([{ outcome: 'cancelled' }, { outcome: 'discarded' }])
})

test('the helper is asked once for a while how things stand', async () => {
  const [first, second] = await Promise.all([service.status(), service.status()])
  expect(first).toEqual({
    available: true,
    reason: null,
    locale: 'en-GB',
    speech: 'authorized',
    mic: 'unknown',
  })
  expect(second).toBe(first)
  helper = null
  expect(await service.status()).toMatchObject({ available: false, reason: 'no_helper' })
  expect(await service.start(1, {})).toMatchObject({ status: 'rejected', code: 'unsupported' })
  helper = '/bin/false'
  vi.useFakeTimers({ now: Date.now() + 3001, toFake: ['Date'] })
  expect(await service.status()).toMatchObject({ available: false, reason: 'helper_failed' })
})

test('the log keeps nothing of runs that said nothing, and waits half an hour for the others', () => {
  // Each day has a file of its own.
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 12) })
  log.begin(1, 1, {})
  log.ended(1)
  const { audioPath } = log.begin(2, 1, {})
  writeFileSync(audioPath!, 'sound')
  log.heard(2, { id: 2, type: 'listening' })
  log.heard(2, { id: 2, type: 'final', text: ' ' })
  log.ended(2)
  log.begin(3, 1, {})
  log.heard(3, { id: 3, type: 'listening' })
  log.heard(3, { id: 3, type: 'final', text: 'words' })
  log.ended(3)
  log.report(3, 2, { type: 'edited-away' })
  vi.advanceTimersByTime(30 * 60_000 - 1)
  expect(lines()).toMatchObject([{ outcome: 'empty' }])
  vi.advanceTimersByTime(1)
  expect(lines()).toMatchObject([{ outcome: 'empty' }, { outcome: 'discarded', finalText: 'words' }])

  // Turned off meanwhile: neither a line nor the sound stays.
  const off = log.begin(4, 1, {})
  writeFileSync(off.audioPath!, 'sound')
  log.heard(4, { id: 4, type: 'listening' })
  settings = { enabled: false, audio: false }
  log.ended(4, 'cancelled')
  expect(lines()).toHaveLength(2)
  expect(existsSync(off.audioPath!)).toBe(false)
})

test('old files go, whether the log is on or not', async () => {
  expect(await log.prune()).toEqual({ text: 0, audio: 0 })
  expect(existsSync(folder)).toBe(false)
  settings = { enabled: false, audio: false }
  mkdirSync(join(folder, 'audio'), { recursive: true })
  const daysAgo = (days: number) => new Date(new Date().setDate(new Date().getDate() - days))
  for (const days of [30, 31]) writeFileSync(join(folder, `${dictationLogDay(daysAgo(days))}.jsonl`), '')
  writeFileSync(join(folder, '2001-01-01.txt'), '')
  for (const [name, days] of [
    ['new.wav', 6],
    ['old.wav', 8],
  ] as const) {
    writeFileSync(join(folder, 'audio', name), '')
    utimesSync(join(folder, 'audio', name), daysAgo(days), daysAgo(days))
  }
  expect(await log.prune()).toEqual({ text: 1, audio: 1 })
  expect(readdirSync(folder).sort()).toEqual([
    '2001-01-01.txt',
    `${dictationLogDay(daysAgo(30))}.jsonl`,
    'audio',
  ])
  expect(readdirSync(join(folder, 'audio'))).toEqual(['new.wav'])
  await log.deleteAll()
  expect(existsSync(folder)).toBe(false)
})

test.each([
  [['set a', 'set a timer', 'thanks'], 'set a timer thanks'],
  [['set a timer', 'thanks', 'for ten minutes'], 'set a timer for ten minutes'],
  [['hello world again', 'Hello, there'], 'Hello, there'],
  [['hello there', 'hello', ' ', 'hello you'], 'hello you'],
])('the recognizer’s guesses %j become one text', (guesses, text) => {
  const state = guesses.reduce((before, guess) => addDictationResult(before, guess), emptyDictationTranscript)
  expect(dictationTranscriptText(state)).toBe(text)
  const sealed = addDictationResult(
    addDictationResult(emptyDictationTranscript, 'one', true),
    'one more time',
  )
  expect(dictationTranscriptText(sealed)).toBe('one more time')
})

test('only tests and development builds take the helper from the environment', () => {
  const place = { resourcesFolder: '/app/resources', applicationFolder: '/src', isTest: false }
  const built = '/src/native/dictation/bin/orvane-dictation'
  const shipped = '/app/resources/dictation/orvane-dictation'
  const env = { ORVANE_DICTATION_HELPER: '/x/helper' }
  expect(dictationHelperPath({ ...place, isPackaged: false }, {})).toBe(built)
  expect(dictationHelperPath({ ...place, isPackaged: false }, env)).toBe('/x/helper')
  expect(dictationHelperPath({ ...place, isPackaged: true }, env)).toBe(shipped)
  expect(dictationHelperPath({ ...place, isPackaged: true, isTest: true }, env)).toBe('/x/helper')
})
