/*
 * Runs the builder against a real event log and a real mirror, with only the terminal manager made
 * by hand. Output emitted on the bus reaches the mirror, and contextOf then reads mirror, log and
 * manager together. Both tests share these objects, so the app event logged at the top shows up in
 * both.
 */
import { expect, test } from 'vitest'
import { TerminalEventLog } from './event-log'
import { buildFeedbackTerminalContext } from './feedback-context'
import { TerminalMirror } from './mirror/terminal-mirror'
import { TerminalEventBus } from './terminal-event-bus'

/**
 * The log's clock stands at January 1 and the mirror's at January 2, so the expected times show
 * which source they came from.
 */
const log = new TerminalEventLog(undefined, () => Date.UTC(2026, 0, 1))
log.recordApp('renderer-gone')
log.record('closed', 'exited')

const events = new TerminalEventBus()
const terminals = {
  events,
  hasTerminal: (id: string) => id === 'a',
  getSize: () => null,
  awaitReader: () => () => {},
}
const mirror = new TerminalMirror(terminals, () => Date.UTC(2026, 0, 2))

const contextOf = (id: unknown) =>
  buildFeedbackTerminalContext(id, { terminals, mirror, log, agentStatus: () => 'ready', mask: {} })

test('describes a terminal as it is after the latest output, without its secrets', async () => {
  events.emit('created', 'a', 80, 24)
  events.emit('output', 'a', 'login token=hunter2\r\n  Do you want to proceed?')
  expect(await contextOf('a')).toEqual({
    appEvents: [{ kind: 'renderer-gone', at: '2026-01-01T00:00:00.000Z' }],
    terminal: {
      sessionId: 'a',
      running: true,
      size: { cols: 80, rows: 24 },
      historyLines: 24,
      lastOutputAt: '2026-01-02T00:00:00.000Z',
      screen: 'awaiting-input',
      agentStatus: 'ready',
      events: [],
      recentLines: ['login token=[REDACTED]', '  Do you want to proceed?'],
      maskedCount: 1,
      eraseStats: '60s 80x24 cuu=0(max 0) cudMax=0 EL=0/0/0 ED=0/0/0/0',
    },
  })
})

test('a terminal that is gone is described by its events, an unknown one not at all', async () => {
  expect((await contextOf('closed')).terminal).toMatchObject({ running: false, events: [{ kind: 'exited' }] })
  // 129 characters is one above the longest id accepted; 'never seen' has a valid form but left no
  // trace.
  for (const id of ['never seen', '', 'a'.repeat(129), 7]) {
    expect(await contextOf(id)).toMatchObject({ appEvents: [{ kind: 'renderer-gone' }], terminal: null })
  }
})
