import { PluginManager } from '../plugins/plugin-manager'
import { registerPluginRequests } from '../plugins/requests'
import type { Services } from './services'

export function composePlugins({ store, messages }: Pick<Services, 'store' | 'messages'>): PluginManager {
  const manager = new PluginManager({
    store,
    panels: {
      open() {
        throw new Error('Panels can’t be shown yet in this version of Orvane')
      },
      forget() {},
    },
    onChange: () => messages.broadcast('pluginsChanged'),
  })
  registerPluginRequests(messages, manager)
  return manager
}
