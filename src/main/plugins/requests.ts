import type { WindowRequests } from '../../bridge/types'
import type { PluginManager } from './plugin-manager'

export function registerPluginRequests({ handle }: WindowRequests, manager: PluginManager): void {
  handle('pluginsOverview', () => manager.overview())
  handle('setPluginsEnabled', (_, enabled) => manager.setGlobal(enabled === true))
  handle('setPluginEnabled', (_, id, enabled) => manager.setEnabled(id, enabled === true))
  handle('openPluginPanel', (_, id) => manager.openPanel(id))
}
