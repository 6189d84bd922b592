/*
 * Checks how a terminal's events are merged with a page's own log lines, and what a report says of
 * its session. Both tests read one shared context, whose events stand out of order, and compare
 * whole results.
 */
import { expect, test } from 'vitest'
import type { FeedbackTerminalContext } from './terminal-context'
import { terminalExtra, withTerminalEvents } from './terminal-facts'

/**
 * Takes a single digit, since the zero before it is fixed. Times of equal length sort as text in
 * the order of time.
 */
const at = (second: number) => `2026-01-01T00:00:0${second}.000Z`
const CONTEXT = {
  appEvents: [{ kind: 'renderer-gone', at: at(3), detail: 'crashed' }],
  terminal: {
    sessionId: 's',
    events: [
      { kind: 'exited', at: at(1), detail: 'exit code 0' },
      { kind: 'exited', at: at(4), detail: 'exit code 1', count: 2 },
      { kind: 'started', at: at(0) },
    ],
  },
} as unknown as FeedbackTerminalContext

test('what happened to a terminal stands among the page’s own lines, by time', () => {
  const own = { level: 'warn' as const, message: 'own', at: at(2) }
  expect(withTerminalEvents([own], CONTEXT).map(({ level, message }) => `${level} ${message}`)).toEqual([
    'log [terminal] started',
    'log [terminal] exited (exit code 0)',
    'warn own',
    'error [app] renderer-gone (crashed)',
    'error [terminal] exited (exit code 1) ×2',
  ])
  expect(withTerminalEvents([own], null)).toEqual([own])
})

test('says of which session a report is, even when nothing is known of its terminal', () => {
  const target = { sessionId: 's', source: 'focused' as const }
  // The events are left out here, since withTerminalEvents puts them among the log lines.
  expect(terminalExtra(target, CONTEXT)).toEqual({ terminal: { sessionId: 's', source: 'focused' } })
  expect(terminalExtra(target, null)).toEqual({ terminal: { ...target, known: false } })
  expect(terminalExtra(null, { appEvents: [], terminal: null })).toEqual({})
})
