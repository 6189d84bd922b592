/*
 * Drives the event log through a real bus and with a clock that stands still unless a test moves
 * it. Events are emitted or recorded directly, then the resulting list is compared without its
 * times, which shows what is merged, left out or dropped.
 */
import { beforeEach, expect, test } from 'vitest'
import { TerminalEventLog } from './event-log'
import { TerminalEventBus } from './terminal-event-bus'

let bus: TerminalEventBus
let time: number
let log: TerminalEventLog

beforeEach(() => {
  bus = new TerminalEventBus()
  time = Date.UTC(2026, 0, 1)
  log = new TerminalEventLog({ events: bus }, () => time)
})

/** What the log holds of a terminal, without the times. */
const events = (id = 'a') => log.events(id).map(({ at: _at, ...event }) => event)

test("a terminal's life", () => {
  bus.emit('created', 'a', 80, 24)
  bus.emit('attached', 'a', false)
  bus.emit('attached', 'a', true)
  bus.emit('attachTimedOut', 'a')
  bus.emit('exited', 'a', { by: 'program', exitCode: 0 })
  // An exit with both a signal and an exit code is described by its signal.
  bus.emit('exited', 'a', { by: 'program', exitCode: 0, signal: 1 })
  bus.emit('exited', 'a', { by: 'app' })
  expect(events()).toEqual([
    { kind: 'started' },
    { kind: 'reattached' },
    { kind: 'attach-timeout' },
    { kind: 'exited', detail: 'exit code 0' },
    { kind: 'exited', detail: 'signal 1' },
    { kind: 'closed' },
  ])
  expect(log.events('a')[0]!.at).toBe('2026-01-01T00:00:00.000Z')
  log.forget('a')
  expect(events()).toEqual([])
})

test('a repeat without a pause stays one event', () => {
  // The repeats lie exactly 5000 ms apart, which still merges. The one after the loop comes 5001
  // ms after the last and starts a new event.
  for (let n = 0; n < 5; n++) {
    bus.emit('cleared', 'a')
    time += 5000
  }
  time += 1
  bus.emit('cleared', 'a')
  expect(events()).toEqual([{ kind: 'cleared', count: 5 }, { kind: 'cleared' }])
})

test('a window drag is one event, from where it started to where it ended', () => {
  log = new TerminalEventLog({ events: bus }, () => time, { resizeSource: 'mirror' })
  bus.emit('created', 'a', 130, 40)
  const resizes = [
    [120, { lenBefore: 100, lenAfter: 110, baseYBefore: 60, baseYAfter: 70 }, 'before the drag'],
    [110, { lenBefore: 110, lenAfter: 115, baseYBefore: 70, baseYAfter: 75 }, 'during the drag'],
    [110, undefined, undefined],
    [100, { lenBefore: 115, lenAfter: 130, baseYBefore: 75, baseYAfter: 90 }, undefined],
  ] as const
  // The third resize has the size of the second and isn't counted, so four make a count of 3. The
  // fourth comes 5000 ms after the second, just in time to join.
  for (const [cols, delta, eraseStats] of resizes) {
    bus.emit('resized', 'a', cols, 40)
    log.recordResize('a', cols, 40, delta, eraseStats)
    time += 2500
  }
  time += 5000
  log.recordResize('a', 90, 40)
  expect(events()).toEqual([
    { kind: 'started' },
    { kind: 'resized', detail: '130x40→100x40 len 100→130 baseY 60→90 · before the drag', count: 3 },
    { kind: 'resized', detail: '100x40→90x40' },
  ])
})

test('a resize of unknown start begins no run', () => {
  bus.emit('resized', 'a', 80, 24)
  bus.emit('resized', 'a', 90, 24)
  expect(events().map(event => event.detail)).toEqual(['80x24', '80x24→90x24'])
})

test('every list is bounded', () => {
  for (let n = 0; n < 31; n++) log.record('a', `event ${n}`)
  for (let n = 0; n < 21; n++) log.recordApp(`event ${n}`)
  expect(events()).toHaveLength(30)
  expect(events()[0]).toEqual({ kind: 'event 1' })
  expect(log.appEvents()).toHaveLength(20)

  // Here b is the least recently active. With a and the 199 others there are 201 terminals, one
  // too many, so b goes and a keeps its list.
  log.record('b', 'old')
  log.record('a', 'new')
  for (let n = 0; n < 199; n++) log.record(`terminal ${n}`, 'one')
  expect(events('b')).toEqual([])
  expect(events('a')).toHaveLength(30)
})
