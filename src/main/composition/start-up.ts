import { fixPath } from '../login-shell/fix-path'
import { storedSettings } from '../records/store'
import { prepareRestores } from './agents'
import type { Services } from './services'

/** Turns the built services into a running application. */
export async function startUp(services: Services): Promise<void> {
  const { app, desktop, windows, schedule } = services
  await fixPath(app.system)
  readWhatIsStored(services)
  startServices(services)

  windows.start()
  app.on('will-quit', () => stopServices(services))
  const window = await windows.application.createWindow()
  // Scheduled prompts need a page that starts their terminals.
  window.once('loaded', () => schedule.crons.start())
  desktop.power.on('resume', () => schedule.crons.tick())
  desktop.power.on('unlock-screen', () => schedule.crons.tick())
}

/** Before the first window, which brings back the sessions. */
function readWhatIsStored(services: Services): void {
  const { store, terminals, controlApi, organisation, status } = services
  prepareRestores(services)
  // A store that could not be read names no session, and yet their histories may be all that is left of them.
  if (!store.setAsideAs) terminals.scrollback.prune()
  controlApi.service.pruneSpentEphemeral()
  organisation.prune()
  status.applySessionStatusSetting(storedSettings(store))
}

function startServices({ app, agents, terminals, sessionSyncs, updater, controlApi, phone }: Services): void {
  // Whoever needs the aliases waits for this reading.
  void agents.ensureShellAliases()
  terminals.scrollback.start()
  sessionSyncs.start()
  if (app.identity.isPackaged) void updater.checkForUpdatesAndNotify()
  void controlApi.start()
  void phone.start()
}

/** Nothing keeps the application from ending any more. */
function stopServices({ schedule, controlApi, phone, terminals }: Services): void {
  schedule.crons.stop()
  void controlApi.server.stop()
  void phone.server.stop()
  terminals.host.killAll()
  terminals.mirror.disposeAll()
}
