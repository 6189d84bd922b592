import { orvaneFolder } from '../disk/orvane-folder'
import { storedSettings } from '../records/store'
import { AgentHookBridge } from '../status/hooks/agent-hook-bridge'
import { HookInstaller, hookIntegrationAllowed } from '../status/hooks/hook-installer'
import { registerHookRequests } from '../status/hooks/requests'
import type { Services } from './services'

export interface Hooks {
  bridge: AgentHookBridge
  /** Listens, and mends what is missing in the agents' settings if the person turned that on. */
  start(): void
}

/** What the agents tell through the hooks that people can have entered in their settings. */
export function composeHooks({ app, store, messages }: Pick<Services, 'app' | 'store' | 'messages'>): Hooks {
  const installer = new HookInstaller(orvaneFolder(process.env, app.paths.home), app.paths.home)
  const bridge = new AgentHookBridge(installer.spoolDir)
  registerHookRequests(messages, installer, store)

  const start = () => {
    try {
      installer.pruneSpool()
      const { agentHooks } = storedSettings(store)
      if (agentHooks.enabled && hookIntegrationAllowed(process.env)) {
        console.log('[agent-hooks] Install state:', JSON.stringify(installer.install(agentHooks)))
      }
      bridge.start()
    } catch (error) {
      console.error('[agent-hooks] Startup failed, continuing without integration:', error)
    }
  }
  return { bridge, start }
}
