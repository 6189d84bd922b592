import { userInfo } from 'node:os'
import { join } from 'node:path'
import type { Result } from '../../shared/records/results'
import { storedSessionIds } from '../records/store'
import { TerminalEventLog } from '../terminal/event-log'
import { buildFeedbackTerminalContext } from '../terminal/feedback-context'
import { restoreGate } from '../terminal/history/restore-gate'
import { ScrollbackStore, saveInterval } from '../terminal/history/scrollback-store'
import { TerminalHistory } from '../terminal/history/terminal-history'
import { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import { announceShellEnds } from '../terminal/shell-end'
import { TerminalManager } from '../terminal/terminal-manager'
import { registerTerminalRequests } from '../terminal/terminal-requests'
import type { Services } from './services'

export interface Terminals {
  host: TerminalManager
  mirror: TerminalMirror
  eventLog: TerminalEventLog
  /** The histories on disk. */
  scrollback: ScrollbackStore
}

export function composeTerminals(services: Services): Terminals {
  const { app, store, messages, agents } = services
  const host = new TerminalManager(
    {
      terminalData: (id, texts, taken) => messages.deliver('terminalData', id, texts, taken),
      terminalClear: id => messages.broadcast('terminalClear', id),
    },
    agents.tracker,
  )
  // Before all other listeners: a terminal that has ended waits for nothing any more.
  const { pendingSessionRestores } = agents.restores
  host.events.on('exited', id => {
    agents.captures.stopCodexCapture(id)
    pendingSessionRestores.delete(id)
  })
  host.events.on('restoreInputFinished', id => pendingSessionRestores.delete(id))

  const mirror = new TerminalMirror(host)
  announceShellEnds(host, mirror)
  const eventLog = new TerminalEventLog(host, Date.now, { resizeSource: 'mirror' })
  mirror.onScrollbackErased = id => eventLog.record(id, 'scrollback-erased')
  mirror.onResized = (id, { cols, rows, delta, eraseStats }) =>
    eventLog.recordResize(id, cols, rows, delta, eraseStats)

  const scrollback = new ScrollbackStore(
    join(app.paths.userData, 'scrollback'),
    host,
    mirror,
    () => storedSessionIds(store),
    saveInterval(process.env['ORVANE_SCROLLBACK_SAVE_MS']),
  )
  host.setHistoryProvider(
    new TerminalHistory(host, mirror, scrollback, (id, kind, detail) => eventLog.record(id, kind, detail)),
  )
  host.beforeRestoredInput = restoreGate(agents.tracker, messages.broadcast)

  registerTerminalRequests(messages, host)
  messages.handle('sendTextToTerminal', (_, id, text): Result<null> => {
    try {
      // A terminal whose program has ended takes input too, and nobody reads it.
      if (!mirror.hasExited(id) && host.writeInput(id, text)) return { success: true, data: null }
      throw new Error(`No program runs in terminal ${id}`)
    } catch (error) {
      return { success: false, error: (error as Error).message, errorType: 'UNKNOWN_ERROR' }
    }
  })
  messages.handle('feedbackTerminalContext', (_, sessionId) =>
    buildFeedbackTerminalContext(sessionId, {
      terminals: host,
      mirror,
      log: eventLog,
      agentStatus: id => services.status.resolver.getStatus(id)?.status ?? null,
      mask: { homeDir: app.paths.home, username: currentUsername() },
    }),
  )
  return { host, mirror, eventLog, scrollback }
}

function currentUsername(): string | undefined {
  try {
    return userInfo().username
  } catch {
    return undefined
  }
}
