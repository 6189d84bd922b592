import type { MessageBoxOptions } from '../../platform/dialogs'
import { fixPath } from '../login-shell/fix-path'
import { lostRecordsNotice } from '../records/lost-records'
import { storedSettings } from '../records/store'
import { prepareRestores } from './agents'
import type { Services } from './services'

/** Turns the built services into a running application. */
export async function startUp(services: Services): Promise<void> {
  const { app, desktop, windows, schedule } = services
  await fixPath(app.system)
  const lost = readWhatIsStored(services)
  startServices(services)

  windows.start()
  app.on('will-quit', () => stopServices(services))
  const window = await windows.application.createWindow()
  // Scheduled prompts need a page that starts their terminals.
  window.once('loaded', () => schedule.crons.start())
  if (lost && !app.isUnattended) void desktop.dialogs.messageBox(lost)
  desktop.power.on('resume', () => schedule.crons.tick())
  desktop.power.on('unlock-screen', () => schedule.crons.tick())
}

/** Before the first window, which brings back the sessions. Answers what the person has to hear of it. */
function readWhatIsStored(services: Services): MessageBoxOptions | null {
  const { store, controlApi, organisation, status } = services
  // Before anything is written: the next start would take the new store for a complete one.
  const histories = cleanHistories(services)
  prepareRestores(services)
  controlApi.service.pruneSpentEphemeral()
  organisation.prune()
  status.applySessionStatusSetting(storedSettings(store))
  return lostRecordsNotice(store, histories)
}

/** Where the store lacks sessions by a fault, their histories may be all that is left of them. */
function cleanHistories({ store, terminals }: Services): string | null {
  try {
    if (store.found !== 'all') return terminals.scrollback.setAside()
    terminals.scrollback.prune()
  } catch (error) {
    console.error('[application] Terminal histories could not be looked through:', error)
  }
  return null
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
