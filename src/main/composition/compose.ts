import { join } from 'node:path'
import type { Application } from '../../platform/application'
import type { Desktop } from '../../platform/desktop'
import { setupPhone } from '../phone/set-up-phone'
import { openStore } from '../records/store'
import { WindowMessages } from '../window-messages'
import { composeAgentConversations, composeAgents, composeSessionSyncs } from './agents'
import { composeControlApi } from './control-api'
import { composeFiles } from './files'
import { composeOrganisation } from './organisation'
import { composeRecords } from './records'
import { composeRemote } from './remote'
import { composeSchedule } from './schedule'
import type { Services } from './services'
import { startUp } from './start-up'
import { composeStatus } from './status'
import { composeTerminals } from './terminals'
import { composeUpdates } from './updates'
import { composeWindows } from './windows'

export interface MainProcess {
  start(desktop: Desktop): Promise<void>
  /** The last step of quitting. */
  end(): Promise<void>
}

/**
 * Builds every service and registers what they answer to the pages, before there is one. Each area may use those
 * above it while it is built; what its callbacks need of the others, they look up when they are called.
 */
export function compose(app: Application, updateKey: string | undefined): MainProcess {
  const services = { app } as Services
  services.store = openStore(join(app.paths.userData, 'config.json'), app.paths.downloads)
  services.messages = new WindowMessages(() => services.desktop?.windows ?? null)
  services.messages.handle('getAppVersion', () => app.identity.version)

  services.agents = composeAgents(services)
  services.terminals = composeTerminals(services)
  services.sessionSyncs = composeSessionSyncs(services)
  services.agentConversations = composeAgentConversations(services)
  services.status = composeStatus(services)
  services.organisation = composeOrganisation(services)
  services.controlApi = composeControlApi(services)
  services.schedule = composeSchedule()
  services.phone = setupPhone()
  services.windows = composeWindows(services)
  services.updater = composeUpdates(services, updateKey)
  composeRecords(services)
  composeRemote(services)
  composeFiles(services)

  return {
    start: desktop => {
      services.desktop = desktop
      return startUp(services)
    },
    end: async () => {
      await services.desktop?.end()
      services.updater.installDownloaded()
    },
  }
}
