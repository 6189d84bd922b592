import { dirname } from 'node:path'
import type { MessageBoxOptions } from '../../platform/dialogs'
import { takenOver } from '../../platform/one-computer'
import { AGENT_KINDS } from '../../shared/agents'
import { AGENT_PROGRAMS } from '../agent-programs/programs'
import { askFolders, watchFolders } from '../disk/answering'
import { silentWords } from '../disk/in-time'
import { fixPath } from '../login-shell/fix-path'
import { lostRecordsNotice } from '../records/lost-records'
import { followHome } from '../records/moved-home'
import { SaveFailures } from '../records/save-failures'
import { storedSessionIds, storedSettings } from '../records/store'
import { prepareRestores } from './agents'
import type { Services } from './services'

/** Turns the built services into a running application. */
export async function startUp(services: Services): Promise<void> {
  const { app, store, drafts, desktop, terminals, usage, windows, crons, organisation } = services
  // Over the first window, and not before there is one.
  let showNotices = () => {}
  const opened = new Promise<void>(resolve => {
    showNotices = resolve
  })
  const tell = (notice: MessageBoxOptions) => void opened.then(() => desktop.dialogs.messageBox(notice))
  const failures = new SaveFailures(tell)
  store.on('saved', error => failures.heard('records', error))
  terminals.scrollback.on('saved', error => failures.heard('histories', error))
  drafts.on('saved', error => failures.heard('drafts', error))
  desktop.power.on('resume', () => {
    const lost = takenOver()
    if (lost) failures.heard('records', lost)
  })

  await fixPath(app.system)
  watchFolders(
    () => agentFolders(app.paths.home),
    folder => tell(silentFolderNotice(folder)),
  )
  await askFolders()
  const lost = await readWhatIsStored(services)
  if (lost) tell(lost)
  startServices(services)
  void organisation.firstTerminal.start()

  windows.start()
  const window = await windows.application.createWindow()
  window.once('loaded', () => {
    // Scheduled prompts need a page that starts their terminals; alerts and the badge need one that shows them.
    crons.start()
    usage.start()
    organisation.showUnread()
  })
  // Somebody may come later.
  if (app.isUnattended) app.once('activate', showNotices)
  else showNotices()
  desktop.power.on('resume', () => crons.tick())
  desktop.power.on('unlock-screen', () => crons.tick())
}

/** In which this process looks for conversations by itself. */
function agentFolders(home: string): string[] {
  const paths = AGENT_KINDS.map(agent => AGENT_PROGRAMS[agent].dataPath(process.env, home))
  return paths.flatMap(path => (path === null ? [] : path.endsWith('.db') ? dirname(path) : path))
}

function silentFolderNotice(folder: string): MessageBoxOptions {
  return {
    type: 'warning',
    title: 'A Folder Does Not Answer',
    message: silentWords(folder),
    detail:
      'Until it answers, Orvane shows no conversations of the agents that keep them there. Your terminals go on.',
    buttons: ['OK'],
  }
}

/** Before the first window, which brings back the sessions. Answers what the person has to hear of it. */
async function readWhatIsStored(services: Services): Promise<MessageBoxOptions | null> {
  const { app, store, controlApi, apiInputs, organisation, status } = services
  // Before anything is written: the next start would take the new store for a complete one.
  const histories = (await tidyUp(() => cleanHistories(services))) ?? null
  await followHome(store, app.paths.home)
  await tidyUp(() => prepareRestores(services))
  await tidyUp(() => controlApi.service.workspaces.pruneSpentEphemeral())
  await tidyUp(() => organisation.prune())
  await tidyUp(() => {
    if (!store.mayGetBack()) apiInputs.prune(storedSessionIds(store))
  })
  status.applySessionStatusSetting(storedSettings(store))
  return lostRecordsNotice(store, histories)
}

/** Nothing of this keeps the application from starting; on a full disk, it is done at a later start. */
async function tidyUp<Answer>(step: () => Answer | Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await step()
  } catch (error) {
    console.error('[application] What is stored could not be tidied up:', error)
    return undefined
  }
}

/** Where the store lacks sessions by a fault, their histories may be all that is left of them. */
function cleanHistories({ store, terminals }: Services): string | null {
  if (store.found !== 'all') return terminals.scrollback.setAside()
  terminals.scrollback.prune()
  return null
}

function startServices({
  app,
  hooks,
  agents,
  terminals,
  monitor,
  remote,
  sessionSyncs,
  updater,
  controlApi,
  dictation,
  phone,
  plugins,
}: Services): void {
  // Whoever needs the aliases waits for this reading.
  void agents.ensureShellAliases()
  hooks.start()
  terminals.scrollback.start()
  monitor.ports.start()
  sessionSyncs.start()
  remote.start()
  if (app.identity.isPackaged) {
    updater.removeLeftovers()
    void updater.checkForUpdatesAndNotify()
  }
  void controlApi.start()
  dictation.log.start()
  void phone.start()
  void plugins.start()
}
