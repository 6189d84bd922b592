import { expect, test } from 'vitest'
import { terminalScreen } from '../../../test/terminal-screen'
import { TerminalEventLog } from './event-log'
import { buildFeedbackTerminalContext } from './feedback-context'
import { ScreenReaders } from './screen/screen-readers'
import type { TerminalScreen } from './screen/terminal-screen'

/** A mirror of one terminal, whose screen is up to date only after a flush. */
class OneMirror extends ScreenReaders {
  private flushed = false
  constructor(private readonly shown: TerminalScreen) {
    super()
  }
  protected screenOf = (id: string) => (id === 'a' && this.flushed ? this.shown : undefined)
  has = (id: string) => id === 'a'
  hasExited = () => false
  flush = async () => {
    this.flushed = true
  }
  size = (id: string) => (id === 'a' ? { cols: 80, rows: 24 } : null)
  lineCount = () => 24
  lastOutputAt = () => 0
  eraseStatsSummary = () => null
}

const log = new TerminalEventLog(undefined, () => Date.UTC(2026, 0, 1))
log.recordApp('renderer-gone')
log.record('closed', 'exited')

async function contextOf(id: unknown) {
  const screen = await terminalScreen('login token=hunter2\r\n  Do you want to proceed?')
  return buildFeedbackTerminalContext(id, {
    terminals: { hasTerminal: id => id === 'a' },
    mirror: new OneMirror(screen),
    log,
    agentStatus: () => 'ready',
    mask: {},
  })
}

test('describes a terminal as it is after the latest output, without its secrets', async () => {
  expect(await contextOf('a')).toEqual({
    appEvents: [{ kind: 'renderer-gone', at: '2026-01-01T00:00:00.000Z' }],
    terminal: {
      sessionId: 'a',
      running: true,
      size: { cols: 80, rows: 24 },
      historyLines: 24,
      lastOutputAt: null,
      screen: 'awaiting-input',
      agentStatus: 'ready',
      events: [],
      recentLines: ['login token=[REDACTED]', '  Do you want to proceed?'],
      maskedCount: 1,
    },
  })
})

test('a terminal that is gone is described by its events, an unknown one not at all', async () => {
  expect((await contextOf('closed')).terminal).toMatchObject({ running: false, events: [{ kind: 'exited' }] })
  for (const id of ['never seen', '', 'a'.repeat(129), 7]) {
    expect(await contextOf(id)).toMatchObject({ appEvents: [{ kind: 'renderer-gone' }], terminal: null })
  }
})
