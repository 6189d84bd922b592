import type { ListeningPort } from '../../../shared/listening-port'
import type { AppSettings } from '../../../shared/records/settings'

/** The last part of the process's working folder; empty when that isn't known. */
export const folderOf = ({ cwd }: ListeningPort) => cwd.slice(cwd.lastIndexOf('/') + 1)

/** The ports that the person wants to see. */
export function shownPorts(
  ports: readonly ListeningPort[],
  { portFilter, ignoredPorts = [], ignoredProcesses = [] }: Partial<AppSettings>,
): readonly ListeningPort[] {
  return ports.filter(entry => {
    const { port } = entry
    if (portFilter?.enabled && (port < portFilter.minPort || port > portFilter.maxPort)) return false
    return !ignoredPorts.includes(port) && !(folderOf(entry) && ignoredProcesses.includes(folderOf(entry)))
  })
}
