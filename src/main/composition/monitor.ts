/*
 * Builds the watch on ports, the system's figures and the queues that the person's own command
 * reports, and registers the requests for all three. Settings and the number of active sessions
 * are read through functions, so changes count without a restart.
 */
import { PortManager } from '../monitor/port-manager'
import { registerMonitorRequests } from '../monitor/requests'
import { createStatusService, type StatusService } from '../monitor/status-service'
import { SystemMonitor } from '../monitor/system-monitor'
import { storedSettings } from '../records/store'
import type { Services } from './services'

export interface Monitor {
  ports: PortManager
  /** The queues that the person's own status command reports. */
  queues: StatusService
}

/** What is known of the machine beside the sessions. */
export function composeMonitor({
  store,
  messages,
  status,
  desktop,
}: Pick<Services, 'store' | 'messages' | 'status' | 'desktop'>): Monitor {
  const ports = new PortManager({
    // Ports are on unless the setting is exactly `false`. Even then at least one window must be
    // visible and not minimised, since nobody would see the list.
    isEnabled: () =>
      storedSettings(store).portMonitorEnabled !== false &&
      desktop.windows.all().some(window => window.isVisible && !window.isMinimised),
    publish: list => messages.broadcast('portUpdate', list),
  })
  const system = new SystemMonitor(store, () => status.activities.count())
  // Read at each call, so an edited command is used from the next run on.
  const queues = createStatusService(() => {
    const { statusCommand, statusActionCommand } = storedSettings(store)
    return { command: statusCommand, actionCommand: statusActionCommand }
  })
  registerMonitorRequests(messages, { ports, system, queues })
  return { ports, queues }
}
