/*
 * Connects requests from the windows to the services that answer them, and keeps no state of its
 * own.
 */
import type { WindowRequests } from '../../bridge/types'
import type { PortManager } from './port-manager'
import type { StatusService } from './status-service'
import type { SystemMonitor } from './system-monitor'

/** What the pages ask of the machine. */
export function registerMonitorRequests(
  requests: WindowRequests,
  { ports, system, queues }: { ports: PortManager; system: SystemMonitor; queues: StatusService },
): void {
  // True doesn't promise a finished listing, as refresh stops waiting after a while.
  requests.handle('refreshPorts', async () => {
    await ports.refresh()
    return true
  })
  // False also covers a process that outlives its deadline.
  requests.handle('killProcess', (_, pid) => ports.killProcess(pid))
  requests.handle('getSystemInfo', () => system.getSystemInfo())
  requests.handle('getStatusReport', () => queues.report())
}
