import { TerminalEventLog } from '../terminal/event-log'
import { TerminalManager } from '../terminal/terminal-manager'
import { registerTerminalRequests } from '../terminal/terminal-requests'
import type { Services } from './services'

export interface Terminals {
  host: TerminalManager
  eventLog: TerminalEventLog
}

export function composeTerminals({ messages, agents }: Services): Terminals {
  const host = new TerminalManager(
    {
      terminalData: (id, text, taken) => messages.deliver('terminalData', [id, text], taken),
      terminalClear: id => messages.broadcast('terminalClear', id),
    },
    agents.tracker,
  )
  // First of all listeners: a terminal that has ended waits for nothing any more.
  const { pendingSessionRestores } = agents.restores
  host.events.on('exited', id => {
    agents.captures.stopCodexCapture(id)
    pendingSessionRestores.delete(id)
  })
  host.events.on('restoreInputFinished', id => pendingSessionRestores.delete(id))

  registerTerminalRequests(messages, host)
  return { host, eventLog: new TerminalEventLog(host) }
}
