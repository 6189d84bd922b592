import { fixPath } from '../login-shell/fix-path'
import { storedSettings } from '../records/store'
import { prepareRestores } from './agents'
import type { Services } from './services'

/** Turns the built services into a running application. */
export async function startUp(services: Services): Promise<void> {
  const { app, store, agents, windows, organisation, status, controlApi, phone, schedule, desktop } = services
  await fixPath(app.system)

  // Whoever needs the aliases waits for this reading.
  void agents.ensureShellAliases()
  prepareRestores(services)
  if (app.identity.isPackaged) void services.updater.checkForUpdatesAndNotify()
  controlApi.service.pruneSpentEphemeral()
  organisation.prune()
  status.applySessionStatusSetting(storedSettings(store))
  void controlApi.start()
  void phone.start()

  windows.start()
  app.on('will-quit', () => stop(services))
  const window = await windows.application.createWindow()
  // Scheduled prompts need a page that starts their terminals.
  window.once('loaded', () => schedule.crons.start())
  desktop.power.on('resume', () => schedule.crons.tick())
  desktop.power.on('unlock-screen', () => schedule.crons.tick())
}

/** Nothing stops the application from ending any more. */
function stop({ schedule, controlApi, phone, terminals }: Services): void {
  schedule.crons.stop()
  void controlApi.server.stop()
  void phone.server.stop()
  terminals.host.killAll()
  terminals.mirror.disposeAll()
}
