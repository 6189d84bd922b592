import { join } from 'node:path'
import type { Application } from '../../platform/application'
import type { Desktop } from '../../platform/desktop'
import { openStore } from '../records/store'
import { WindowMessages } from '../window-messages'
import { composeAgents } from './agents'
import { composeFiles } from './files'
import { composeRecords } from './records'
import type { Services } from './services'
import { startUp } from './start-up'
import { composeTerminals } from './terminals'
import { composeWindows } from './windows'

/**
 * Builds every service, and answers what starts them once the desktop is there. Each area may use the ones above it
 * while it is built; what its callbacks need of the others, they look up in `services` when they are called.
 */
export function compose(app: Application): (desktop: Desktop) => Promise<void> {
  const services = { app } as Services
  services.store = openStore(join(app.paths.userData, 'config.json'), app.paths.downloads)
  services.messages = new WindowMessages(() => services.desktop?.windows ?? null)
  services.messages.handle('getAppVersion', () => app.identity.version)

  services.agents = composeAgents(services)
  services.terminals = composeTerminals(services)
  services.windows = composeWindows(services)
  composeRecords(services)
  composeFiles(services)

  return desktop => {
    services.desktop = desktop
    return startUp(services)
  }
}
