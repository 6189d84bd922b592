/*
 * Builds the terminals around one host that runs the programs. The mirror, the event log and the
 * scrollback store all get that host, and the history ties them together before it is given back
 * to the host. Output reaches the pages through the window messages, with the sight asked each
 * time whether it can rest. The order matters: the listeners that end captures and pending
 * restores are added before the mirror and the log are built on the host.
 */
import { join } from 'node:path'
import { intervalSetting } from '../interval-setting'
import { maskOptions } from '../mask-options'
import { storedSession, storedSessionIds } from '../records/store'
import { TerminalEventLog } from '../terminal/event-log'
import { restoreGate } from '../terminal/history/restore-gate'
import { ScrollbackStore } from '../terminal/history/scrollback-store'
import { TerminalHistory } from '../terminal/history/terminal-history'
import { TerminalMirror } from '../terminal/mirror/terminal-mirror'
import { TerminalSight } from '../terminal/output/terminal-sight'
import { registerTerminalRequests } from '../terminal/requests'
import { announceShellEnds } from '../terminal/shell-end'
import { TerminalManager } from '../terminal/terminal-manager'
import type { Services } from './services'

export interface Terminals {
  host: TerminalManager
  mirror: TerminalMirror
  eventLog: TerminalEventLog
  /** The histories on disk. */
  scrollback: ScrollbackStore
  forgetSession(sessionId: string): void
  /** Ends all programs. */
  stop(): Promise<void>
}

export function composeTerminals({
  app,
  store,
  messages,
  agents,
  status,
}: Pick<Services, 'app' | 'store' | 'messages' | 'agents' | 'status'>): Terminals {
  const sight = new TerminalSight()
  // Without this, the sight would go on counting a page that no longer exists.
  messages.pages.on('gone', pageId => sight.forget(pageId))
  const host = new TerminalManager(
    {
      terminalData: (id, texts, taken) =>
        messages.deliver('terminalData', id, texts, taken, sight.canRest(id, texts)),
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
  // A restore is pending until its input is through or its terminal has exited, whichever comes
  // first.
  host.events.on('restoreInputFinished', id => pendingSessionRestores.delete(id))

  const mirror = new TerminalMirror(host)
  announceShellEnds(host, mirror, id => storedSession(store, id) !== undefined)
  const eventLog = new TerminalEventLog(host, Date.now, { resizeSource: 'mirror' })
  mirror.onScrollbackErased = id => eventLog.record(id, 'scrollback-erased')
  mirror.onResized = (id, { cols, rows, delta, eraseStats }) =>
    eventLog.recordResize(id, cols, rows, delta, eraseStats)

  const scrollback = new ScrollbackStore(
    join(app.paths.userData, 'scrollback'),
    host,
    mirror,
    () => storedSessionIds(store),
    id => storedSession(store, id)?.remote !== undefined,
    intervalSetting(process.env['ORVANE_SCROLLBACK_SAVE_MS']),
  )
  const history = new TerminalHistory(host, mirror, scrollback, (id, kind, detail) =>
    eventLog.record(id, kind, detail),
  )
  // Set only now, because the history itself needs the host, the mirror and the store.
  host.setHistoryProvider(history)
  host.beforeRestoredInput = restoreGate(agents.tracker, messages.broadcast)

  registerTerminalRequests(messages, {
    host,
    mirror,
    sight,
    eventLog,
    agentStatus: id => status.resolver.getStatus(id)?.status ?? null,
    isInAgentsBox: id => {
      // The processes tell a moment later.
      const agent = status.agentIn(id) ?? mirror.drawnAgent(id, null)
      // No agent means no box. Where the cursor gives no answer, the screen decides: the agent
      // counts as in its box unless it shows that it awaits input.
      return agent !== null && (mirror.hasCursorInBox(id, agent) ?? !mirror.showsAwaitingInput(id))
    },
    mask: maskOptions(app.paths.home),
  })
  const stop = () => {
    // The mirrors are disposed as soon as the killing has begun, not when it is over. The returned
    // promise is what the shutdown waits for.
    const ended = host.killAll()
    mirror.disposeAll()
    return ended
  }
  const forgetSession = (id: string) => {
    history.forget(id)
    eventLog.forget(id)
  }
  return { host, mirror, eventLog, scrollback, forgetSession, stop }
}
